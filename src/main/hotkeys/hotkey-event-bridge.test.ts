import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { HotkeyPhase, HotkeyTriggerPayload } from "../../shared/native/hotkey-trigger.ts";
import { doubtPage, reportPageGone, reportPageReady } from "../surfaces/page-presence.ts";
import { windowState } from "../surfaces/window-state.ts";
import { configureHotkeyEventBridge, sendHotkeyTrigger } from "./hotkey-event-bridge.ts";

let isLoading: boolean;
let happened: string[];

beforeEach(() => {
  vi.useFakeTimers();
  reportPageGone("engine", "closed");
  reportPageGone("overlay", "closed");
  isLoading = true;
  happened = [];
  const webContents = { isDestroyed: () => false, isLoadingMainFrame: () => isLoading };
  windowState.windows.engine = { isDestroyed: () => false, webContents } as never;
  windowState.registry = { send: () => happened.push("sent") } as never;
  configureHotkeyEventBridge({
    onStartupHotkey: () => happened.push("too early"),
    onHotkeyReady: () => happened.push("ready"),
    onHotkeyNotReady: () => happened.push("not ready"),
  });
});
afterEach(() => {
  vi.useRealTimers();
});

const trigger = (phase: HotkeyPhase, gesture = "hold-dictation") =>
  sendHotkeyTrigger({ phase, gesture } as HotkeyTriggerPayload);

it("answers a press that comes too early, and says once when presses arrive", () => {
  reportPageReady("engine");
  expect([trigger("down"), trigger("up")]).toEqual([false, false]);
  reportPageReady("overlay");
  vi.advanceTimersByTime(1000);
  expect(happened).toEqual(["too early"]);

  isLoading = false;
  vi.advanceTimersByTime(50);
  reportPageReady("overlay");
  expect(trigger("down")).toBe(true);
  reportPageGone("overlay", "closed");
  reportPageGone("overlay", "closed");
  reportPageReady("overlay");
  expect(happened.slice(1)).toEqual(["ready", "sent", "not ready", "ready"]);
});

it("holds presses back after a sleep until the engine's page has answered, but no release", () => {
  isLoading = false;
  reportPageReady("engine");
  reportPageReady("overlay");
  doubtPage("engine");
  expect([trigger("down"), trigger("up")]).toEqual([false, true]);
  reportPageReady("engine");
  expect(trigger("down")).toBe(true);
  expect(happened).toEqual(["ready", "too early", "sent", "ready", "sent"]);
});

it("lets a recording end, but none start, while the overlay's page reloads", () => {
  isLoading = false;
  reportPageReady("engine");
  expect([trigger("up"), trigger("down")]).toEqual([true, false]);
  expect(trigger("down", "stop-latched-dictation")).toBe(true);
});

it("stops asking a page that loads forever", () => {
  reportPageReady("engine");
  reportPageReady("overlay");
  vi.advanceTimersByTime(6000);
  expect(vi.getTimerCount()).toBe(0);
});
