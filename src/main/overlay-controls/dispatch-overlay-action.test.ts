import { expect, it, vi } from "vitest";
import { configureHotkeyEventBridge } from "../hotkeys/hotkey-event-bridge.ts";
import * as shell from "../surfaces/fake-shell.fixture.ts";
import { reportPageReady } from "../surfaces/page-presence.ts";
import { windowState } from "../surfaces/window-state.ts";
import { dispatchOverlayAction } from "./dispatch-overlay-action.ts";

vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));

it("starts nothing from the mini bar while the engine's page is loading, and says so", () => {
  vi.spyOn(console, "info").mockReturnValue();
  const sent: string[] = [];
  windowState.windows.engine = new shell.BrowserWindow({}) as never;
  windowState.registry = {
    send: (_window: unknown, channel: string) => sent.push(channel) > 0,
  } as never;
  const onStartupHotkey = vi.fn();
  configureHotkeyEventBridge({ onStartupHotkey });
  const start = () => dispatchOverlayAction({ type: "start_transcription" }).success;

  expect(start()).toBe(false);
  reportPageReady("engine");
  expect(start()).toBe(true);
  expect(onStartupHotkey).toHaveBeenCalledOnce();
  expect(sent).toEqual(["overlay-action"]);
});
