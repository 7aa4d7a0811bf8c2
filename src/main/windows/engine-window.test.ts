import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { applyIndicatorState } from "../overlay/overlay-indicator.ts";
import { isOverlayIndicatorActive } from "../overlay/overlay-state.ts";
import type * as shell from "../surfaces/fake-shell.fixture.ts";
import { recoverRendererWindowsAfterWake } from "../surfaces/surface-recovery.ts";
import { setIpcRegistry } from "../surfaces/window-state.ts";
import { createEngineWindow } from "./engine-window.ts";

vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));

let isAnswering: boolean;
let sent: string[];

function startRecording(): shell.FakePage {
  const engine = createEngineWindow() as unknown as shell.BrowserWindow;
  applyIndicatorState({ phase: "recording", mode: "transcription" });
  return engine.webContents;
}

beforeEach(() => {
  for (const level of ["info", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
  isAnswering = true;
  sent = [];
  setIpcRegistry({
    send: (_window: unknown, channel: string) => sent.push(channel) > 0,
    requestRendererHealth: async () => {
      const health = { ok: isAnswering };
      isAnswering = true;
      return health;
    },
  } as never);
});
afterEach(() => vi.restoreAllMocks());

it("ends the recording of a page that hung, as the user was told, also when it goes on", () => {
  startRecording().emit("unresponsive");
  expect(isOverlayIndicatorActive()).toBe(false);
  expect(sent).toContain("quick-recording-cancel");
});

it("shows no recording that went with a page reloaded after a sleep", async () => {
  startRecording();
  isAnswering = false;
  expect(await recoverRendererWindowsAfterWake("resume")).toBe(1);
  expect(isOverlayIndicatorActive()).toBe(false);
});
