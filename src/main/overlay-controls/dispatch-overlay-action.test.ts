import { setTimeout as delay } from "node:timers/promises";
import { beforeEach, expect, it, vi } from "vitest";
import { configureHotkeyEventBridge } from "../hotkeys/hotkey-event-bridge.ts";
import { overlayState } from "../overlay/overlay-state.ts";
import { showOverlayToast } from "../overlay/toasts/overlay-toasts.ts";
import * as shell from "../surfaces/fake-shell.fixture.ts";
import { reportPageReady } from "../surfaces/page-presence.ts";
import { windowState } from "../surfaces/window-state.ts";
import { takeClipboardTurn } from "../text-delivery/clipboard-turns.ts";
import { dispatchOverlayAction } from "./dispatch-overlay-action.ts";

const desktop = vi.hoisted(() => ({ clipboard: "" }));
vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
vi.mock("../text-delivery/write-clipboard-text.ts", () => ({
  writeClipboardText: async (text: string) => {
    desktop.clipboard = text;
  },
}));

beforeEach(() => {
  vi.spyOn(console, "info").mockReturnValue();
});

it("starts nothing from the mini bar while the engine's page is loading, and says so", async () => {
  const sent: string[] = [];
  windowState.windows.engine = new shell.BrowserWindow({}) as never;
  windowState.registry = {
    send: (_window: unknown, channel: string) => sent.push(channel) > 0,
  } as never;
  const onStartupHotkey = vi.fn();
  configureHotkeyEventBridge({ onStartupHotkey });
  const start = async () => (await dispatchOverlayAction({ type: "start_transcription" })).success;

  expect(await start()).toBe(false);
  reportPageReady("engine");
  expect(await start()).toBe(true);
  expect(onStartupHotkey).toHaveBeenCalledOnce();
  expect(sent).toEqual(["overlay-action"]);
});

it("copies a toast's details once the text before them is written, and only then takes it away", async () => {
  const pasted = Promise.withResolvers<void>();
  void takeClipboardTurn(() => {
    desktop.clipboard = "A sentence.";
    return pasted.promise;
  });
  showOverlayToast({ title: "Failed", diagnosticText: "Why" });
  const copied = dispatchOverlayAction({ type: "toast_copy_details", diagnosticText: "Why" });
  await delay(50);
  expect([desktop.clipboard, overlayState.toasts.active?.title]).toEqual(["A sentence.", "Failed"]);
  pasted.resolve();
  expect(await copied).toMatchObject({ success: true });
  expect([desktop.clipboard, overlayState.toasts.active]).toEqual(["Why", null]);
});
