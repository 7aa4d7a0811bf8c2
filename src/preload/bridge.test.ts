import { beforeAll, beforeEach, expect, it, vi } from "vitest";
import { getIpcDescriptor, IPC_CONTRACT } from "../shared/ipc/contract.ts";
import type { PageBridge } from "../shared/ipc/page-bridge.ts";

const shell = vi.hoisted(() => ({
  exposed: {} as Record<string, unknown>,
  used: [] as { kind: string; channel: string; args: unknown[] }[],
  listeners: new Map<string, (event: unknown, payload?: unknown) => void>(),
  refuse: false,
}));

vi.mock("electron", () => ({
  contextBridge: {
    exposeInMainWorld: (name: string, api: unknown) => {
      shell.exposed[name] = api;
    },
  },
  ipcRenderer: {
    invoke: async (channel: string, ...args: unknown[]) => {
      shell.used.push({ kind: "invoke", channel, args });
      if (shell.refuse) throw new Error("Untrusted renderer.");
    },
    send: (channel: string, ...args: unknown[]) => shell.used.push({ kind: "send", channel, args }),
    on: (channel: string, listener: (event: unknown, payload?: unknown) => void) => {
      shell.used.push({ kind: "event", channel, args: [] });
      shell.listeners.set(channel, listener);
    },
    removeListener: (channel: string) => shell.listeners.delete(channel),
  },
}));

let api: PageBridge;
beforeAll(async () => {
  await import("./bridge.ts");
  api = shell.exposed.api as PageBridge;
});
beforeEach(() => {
  shell.used.length = 0;
  shell.refuse = false;
});

it("offers each channel of the contract in its own direction, and nothing else", () => {
  const members = Object.entries(api).filter(
    ([name]) => name !== "platform" && name !== "registerRendererHealth",
  );
  for (const [, member] of members) (member as (argument: unknown) => unknown)(() => {});

  const directions = Object.entries(IPC_CONTRACT)
    .filter(([channel]) => !channel.startsWith("renderer-health-"))
    .flatMap(([channel, { direction }]) => [direction].flat().map((kind) => `${kind} ${channel}`));
  expect(shell.used.map(({ kind, channel }) => `${kind} ${channel}`).sort()).toEqual(
    directions.sort(),
  );
});

it.each<[keyof PageBridge, unknown[], unknown[]]>([
  ["getConfig", ["surplus"], []],
  ["getHistoryEntry", [3, "surplus"], [3]],
  ["listHistory", [], [undefined]],
  ["invokeEngine", ["toggleRecording"], [{ name: "toggleRecording", args: [] }]],
  ["trackAnalyticsEvent", ["tab_viewed"], ["tab_viewed"]],
  ["trackAnalyticsEvent", ["tab_viewed", { tab: "home" }], ["tab_viewed", { tab: "home" }]],
  ["setHotkeysCaptureMode", [1], [false]],
  ["setMainWindowOnboardingMode", [1], [true]],
  ["setNativeHotkeyLatchState", ["meeting", 5], [{ mode: "", reason: "" }]],
  ["updateHistoryEntry", [3, { finalText: "a" }], [3, { finalText: "a" }]],
  ["pasteText", ["text"], ["text", {}]],
  ["getDesktopSources", [], [["window"], {}]],
])("%s%j sends %j", (member, given, expected) => {
  (api[member] as (...args: unknown[]) => unknown)(...given);
  expect(shell.used[0]?.args).toEqual(expected);
});

it("turns a refused overlay action into an answer", async () => {
  shell.refuse = true;
  expect(await api.overlayAction({ type: "stop" } as never)).toEqual({
    success: false,
    error: "Untrusted renderer.",
  });
});

it("answers a health probe only for the registered surface with a mounted root", () => {
  const root = { childElementCount: 1 };
  vi.stubGlobal("document", { readyState: "complete", getElementById: () => root });
  const probe = (label: string) => {
    shell.listeners.get("renderer-health-check")?.({}, { requestId: "1", label });
    const answer = shell.used.pop()?.args as unknown[];
    expect(getIpcDescriptor("renderer-health-response")?.validate(answer)).toBe(true);
    return (answer[0] as { ok: boolean }).ok;
  };
  expect(probe("main")).toBe(false);
  api.registerRendererHealth("main");
  expect(probe("main")).toBe(true);
  expect(probe("engine")).toBe(false);
  root.childElementCount = 0;
  expect(probe("main")).toBe(false);
});
