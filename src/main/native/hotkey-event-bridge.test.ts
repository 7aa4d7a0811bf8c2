/*
 * Drives the bridge with fake timers and a page whose loading state the tests switch. The hooks
 * and the registry write into one list, `happened`, so a test can check the order of sends and
 * readiness reports.
 */
import type { BrowserWindow } from "electron";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { HotkeyPhase, HotkeyTriggerPayload } from "../../shared/native/hotkey-trigger.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { overlayState } from "../overlay/overlay-state.ts";
import {
  configureHotkeyEventBridge,
  markHotkeyEngineNotReady,
  markHotkeyEngineReady,
  markHotkeyOverlayRendererNotReady,
  markHotkeyOverlayRendererReady,
  sendHotkeyTrigger,
} from "./hotkey-event-bridge.ts";

let isLoading: boolean;
let happened: string[];

beforeEach(() => {
  vi.useFakeTimers();
  // The bridge's state outlives a test. Resetting it before `happened` is renewed leaves a late
  // "not ready" in the old list.
  markHotkeyEngineNotReady();
  markHotkeyOverlayRendererNotReady();
  isLoading = true;
  happened = [];
  const webContents = { isDestroyed: () => false, isLoadingMainFrame: () => isLoading };
  configureHotkeyEventBridge({
    getEngineWindow: () => ({ isDestroyed: () => false, webContents }) as unknown as BrowserWindow,
    registry: { send: () => happened.push("sent") } as unknown as IpcRegistry,
    onStartupHotkey: ({ status }) => happened.push(status),
    onHotkeyReady: () => happened.push("ready"),
    onHotkeyNotReady: () => happened.push("not ready"),
  });
});
afterEach(() => {
  vi.useRealTimers();
});

const trigger = (phase: HotkeyPhase) =>
  sendHotkeyTrigger("toggle-transcription", undefined, {
    phase,
    gesture: "hold-dictation",
  } as HotkeyTriggerPayload);

it("answers a press that comes too early, and says once when presses arrive", () => {
  markHotkeyEngineReady();
  // Only the press is answered with feedback; the release fails silently because the page is
  // loading.
  expect([trigger("down"), trigger("up")]).toEqual([false, false]);
  markHotkeyOverlayRendererReady();
  // Twenty rechecks pass without a report, since the page is still loading.
  vi.advanceTimersByTime(1000);
  expect(happened).toEqual(["renderer-unavailable"]);

  isLoading = false;
  vi.advanceTimersByTime(50);
  markHotkeyOverlayRendererReady();
  expect(trigger("down")).toBe(true);
  markHotkeyOverlayRendererNotReady();
  // The second call changes nothing, so it adds no second "not ready".
  markHotkeyOverlayRendererNotReady();
  markHotkeyOverlayRendererReady();
  expect(happened.slice(1)).toEqual(["ready", "sent", "not ready", "ready"]);
});

it("lets a recording end, but none start, while the overlay's page reloads", () => {
  isLoading = false;
  markHotkeyEngineReady();
  // The overlay isn't ready: a release needs only the engine, a press needs both.
  expect([trigger("up"), trigger("down")]).toEqual([true, false]);
  const { indicator } = overlayState;
  overlayState.indicator = { ...indicator, phase: "recording", mode: "transcription" };
  expect(trigger("down")).toBe(true);
  // The overlay state is shared, so it is put back for later tests.
  overlayState.indicator = indicator;
});

it("stops asking a page that loads forever, until it reports ready again", () => {
  markHotkeyEngineReady();
  markHotkeyOverlayRendererReady();
  // 100 rechecks at 50 ms end after 5000 ms, so no timer is left at 6000.
  vi.advanceTimersByTime(6000);
  expect(vi.getTimerCount()).toBe(0);
  isLoading = false;
  // Reporting ready checks at once, even though the rechecks are used up.
  markHotkeyEngineReady();
  expect(happened).toEqual(["ready"]);
});
