import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { trackForegroundWindow } from "./foreground-tracker.ts";
import { createSessionTab, patch, useCopilotPanelStore } from "./tabs/copilot-panel-store.ts";

const { getState, setState, getInitialState } = useCopilotPanelStore;
const NOTES = { hwnd: "12", title: "Notes", processName: "notes.exe", pid: 4 };

let inFront: object | null;
let sources: object[];
let page: EventTarget & { hidden: boolean; isTyping: boolean };
let looks: number[];
let stop: () => void;

class FakeElement {
  isContentEditable = true;
}

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  setState(getInitialState(), true);
  inFront = NOTES;
  sources = [{ id: "window:12:0", name: "Notes - Editor", hwnd: "12" }];
  looks = [];
  page = Object.assign(new EventTarget(), { hidden: false, isTyping: false });
  vi.stubGlobal("HTMLElement", FakeElement);
  vi.stubGlobal(
    "document",
    Object.assign(page, { activeElement: new FakeElement(), hasFocus: () => page.isTyping }),
  );
  vi.stubGlobal("api", {
    getActiveWindowInfo: async () => {
      looks.push(Date.now());
      return inFront;
    },
    getDesktopSources: async () => sources,
    captureSelectedText: async ({ allowClipboardFallback }: object & Record<string, unknown>) => {
      expect(allowClipboardFallback).toBe(false);
      const selection = { text: "chosen", sourceIdentity: "hwnd:12", windowInfo: NOTES };
      return { status: "ok", available: true, capturedAtMs: 5, ...selection };
    },
  });
  createSessionTab(1);
  patch({ phase: "review" });
  stop = trackForegroundWindow();
});
afterEach(() => {
  stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const gaps = () => looks.slice(1).map((time, index) => time - (looks[index] ?? 0));

it("follows the window in front, and ever more seldom while it stays the same", async () => {
  await vi.advanceTimersByTimeAsync(12_000);
  expect(gaps()).toEqual([1200, 1200, 1200, 3500, 3500]);
  expect(getState()).toMatchObject({
    windowInfo: NOTES,
    selectedTextContext: { text: "chosen" },
    activeSourceSuggestionId: "window:12:0",
  });
  const { updatedAt } = getState().tabsById[getState().activeTabId] ?? {};
  expect(updatedAt).toBeLessThan(1200);

  inFront = { hwnd: "99", title: "Copilot Chat", processName: "tovrin" };
  await vi.advanceTimersByTimeAsync(3500);
  expect(getState()).toMatchObject({
    activeSourceSuggestionId: "",
    selectedTextContext: { text: "chosen" },
  });
});

it("suggests also a window that opened right after the last one came to the front", async () => {
  await vi.advanceTimersByTimeAsync(100);
  inFront = { hwnd: "13", title: "Letter", processName: "write.exe", pid: 5 };
  sources = [{ id: "window:13:0", name: "Letter - Write", hwnd: "13" }, ...sources];
  await vi.advanceTimersByTimeAsync(4000);
  expect(getState().activeSourceSuggestionId).toBe("window:13:0");
});

it("waits long where no window can be read", async () => {
  inFront = null;
  await vi.advanceTimersByTimeAsync(14_000);
  expect(gaps()).toEqual([1200, 1200, 1200, 10_000]);
  inFront = NOTES;
  looks = [];
  await vi.advanceTimersByTimeAsync(11_000);
  expect(gaps()).toEqual([1200]);
});

it("looks at nothing while the user types here or the panel is hidden", async () => {
  page.isTyping = true;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(looks).toEqual([0]);
  page.isTyping = false;
  page.hidden = true;
  page.dispatchEvent(new Event("visibilitychange"));
  await vi.advanceTimersByTimeAsync(20_000);
  expect(looks).toEqual([0]);
  page.hidden = false;
  page.dispatchEvent(new Event("visibilitychange"));
  expect(looks).toEqual([0, 40_000]);
});
