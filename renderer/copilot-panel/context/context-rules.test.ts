/*
 * Pins down the rules that decide which context a tab holds and how it is described, using plain
 * objects, so neither the store nor the bridge is needed. The merge and update functions return
 * only the changed fields, so a case either lays them over a tab or checks them directly. The
 * matching cases use small hand-made source lists in which titles, apps and window handles
 * compete. The last case follows screenshots and text into the line shown below a question.
 */
import { describe, expect, it } from "vitest";
import type { PanelScreenshot } from "../../../src/shared/copilot/panel-messages.ts";
import { normalizeSelectedTextSeed } from "../../../src/shared/copilot/panel-payloads.ts";
import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import type { SelectedTextCapture } from "../../../src/shared/native/selected-text-capture.ts";
import { createTab } from "../tabs/copilot-panel-tab.ts";
import { createQuestion, formatContextSummary } from "./context-summary.ts";
import { applyPanelContextUpdate } from "./context-update.ts";
import { dateScreenshots } from "./screenshot-selection.ts";
import {
  clearSelectedTextOnWindowChange,
  mergeSelectedTextCapture,
} from "./selected-text-context.ts";
import { findForegroundSourceSuggestion, findReplacement } from "./source-matching.ts";

/**
 * The cast lets a case name just the fields that its rule depends on.
 */
const windowInfo = (fields: Partial<ActiveWindowInfo>) => fields as ActiveWindowInfo;
const NOTES = windowInfo({ hwnd: "12", title: "Notes", processName: "notes.exe" });
const PICTURE = "data:image/png;base64,AA";

/**
 * By default this is a readable capture of the window in NOTES, taken at 10; each case overrides
 * only what it is about. The source identity carries the same handle, 12, as NOTES, so "hwnd:13"
 * means another window.
 */
const captureOf = (text: string, changes: Partial<SelectedTextCapture> = {}) =>
  ({
    status: "ok",
    available: true,
    text,
    truncated: false,
    method: "uia_textpattern",
    sourceIdentity: "hwnd:12",
    windowInfo: NOTES,
    capturedAtMs: 10,
    ...changes,
  }) as SelectedTextCapture;

const source = (sourceId: string, fields: Partial<PanelScreenshot> = {}): PanelScreenshot => ({
  sourceId,
  name: "",
  type: "window",
  appName: "",
  windowTitle: "",
  hwnd: null,
  appIconDataUrl: "",
  dataUrl: "",
  ...fields,
});

describe("selected text", () => {
  const selected = normalizeSelectedTextSeed(captureOf("kept"));
  const tab = createTab("a", 1, { selectedTextContext: selected, windowInfo: NOTES });
  // Here the same text has been taken off: it is held as suppressed and nothing is selected.
  const off = createTab("a", 1, { suppressedSelectedTextContext: selected });

  // Times are compared with the tab's text, captured at 10: 20 is newer and wins, 5 is older and
  // loses. An empty selection clears the text, while a failed read clears it only when it comes
  // from another window.
  it.each([
    ["the same text changes nothing", tab, captureOf("kept", { capturedAtMs: 20 }), "kept"],
    ["a newer text replaces it", tab, captureOf("new", { capturedAtMs: 20 }), "new"],
    ["an older one doesn't", tab, captureOf("old", { capturedAtMs: 5 }), "kept"],
    ["nothing selected any more", tab, captureOf("", { status: "empty" }), ""],
    ["unreadable in the same window", tab, captureOf("", { status: "error" }), "kept"],
    [
      "unreadable elsewhere",
      tab,
      captureOf("", { status: "unsupported", sourceIdentity: "hwnd:13" }),
      "",
    ],
    ["taken off, it stays off", off, captureOf("kept"), ""],
    ["another text comes after one taken off", off, captureOf("new"), "new"],
    ["no capture", tab, null, "kept"],
  ])("%s", (_, before, capture, text) => {
    // The merge gives only changes, so they are laid over the tab before the result is read. No
    // selected text counts as an empty string.
    const after = { ...before, ...mergeSelectedTextCapture(before, capture) };
    expect(after.selectedTextContext?.text ?? "").toBe(text);
  });

  it("goes when another window comes to the front", () => {
    expect(clearSelectedTextOnWindowChange(tab, NOTES)).toEqual({ windowInfo: NOTES });
    const other = windowInfo({ hwnd: "13" });
    expect(clearSelectedTextOnWindowChange(tab, other)).toMatchObject({
      windowInfo: other,
      selectedTextContext: null,
    });
  });
});

it("adds late context only to its own session, and replaces nothing", () => {
  const tab = createTab("a", 1, { sessionId: 4 });
  const update = {
    sessionId: 4,
    selectedText: null,
    contextSelection: { includeScreenshot: true },
    windowInfo: NOTES,
    initialScreenshots: [source("window:1", { dataUrl: PICTURE })],
  };
  // The tab belongs to session 4, so an update for session 3 must give null, not an empty change.
  expect(applyPanelContextUpdate(tab, { ...update, sessionId: 3 })).toBeNull();
  const changes = applyPanelContextUpdate(tab, update);
  expect(changes).toMatchObject({ windowInfo: NOTES, screenshots: [{ sourceId: "window:1" }] });

  const screenshots = dateScreenshots([source("window:2", { dataUrl: PICTURE })]);
  // This tab has its own window and picture already, and both must survive the update.
  const busy = { ...tab, screenshots, windowInfo: windowInfo({ hwnd: "99" }) };
  expect(applyPanelContextUpdate(busy, update)).toMatchObject({
    windowInfo: { hwnd: "99" },
    screenshots,
  });
});

describe("the source of the window in front", () => {
  const sources = [
    source("screen:0:0", { type: "screen", name: "Report" }),
    source("window:4660:0", { name: "Report - Writer", appName: "Writer", windowTitle: "Report" }),
    source("window:7:0", { name: "Отчёт 1 - Writer", appName: "Writer", windowTitle: "Отчёт 1" }),
  ];
  // A handle may be hexadecimal: 0x1234 is 4660. Titles that differ only in their number must not
  // match, a screen named "Report" is passed over for the window, and the process name decides
  // when there is no title. The "Copilot Chat" window gets no suggestion, although its handle is
  // listed.
  it.each([
    [{ hwnd: "0x1234" }, "window:4660:0"],
    [{ title: "Report" }, "window:4660:0"],
    [{ title: "Отчёт 1" }, "window:7:0"],
    [{ title: "Отчёт 2" }, ""],
    [{ title: "", processName: "writer.exe" }, "window:4660:0"],
    [{ title: "Copilot Chat", hwnd: "4660" }, ""],
    [{}, ""],
  ])("for %j is %j", (window, sourceId) => {
    expect(findForegroundSourceSuggestion(window, sources)).toBe(sourceId);
  });
});

it("lets no other window stand in for one that was closed", () => {
  const listed = [source("window:2", { hwnd: "2", name: "Письмо", appName: "Почта" })];
  const lost = source("window:1", { hwnd: "1", name: "Отчёт", appName: "Почта" });
  // The same app is not enough; the name has to agree too.
  expect(findReplacement(listed, lost)).toBeUndefined();
  expect(findReplacement(listed, { ...lost, name: "Письмо" })).toBe(listed[0]);
  // Neither name holds a letter or digit, and that must not make them count as equal.
  const nameless = source("window:3", { name: "***" });
  expect(findReplacement([nameless], { ...lost, appName: "", name: "---" })).toBeUndefined();
});

it("sums up what went with a question", () => {
  const pictures = dateScreenshots(
    [
      source("1", { appName: "Maps" }),
      source("2", { type: "screen" }),
      source("3", { hwnd: "3" }),
    ].map((entry) => ({ ...entry, dataUrl: PICTURE })),
  );
  const text = normalizeSelectedTextSeed(captureOf("text"));
  // Takes the first pictures up to the count, so "Maps" leads whenever there is one. Without
  // context the question has no summary, and the result is undefined instead of an empty line.
  const line = (count: number, selected = false) => {
    const context = {
      screenshots: pictures.slice(0, count),
      selectedTextContext: selected ? text : null,
    };
    const { contextSummary } = createQuestion("Why?", context);
    return contextSummary && formatContextSummary(contextSummary);
  };
  // With three pictures the first gives the label and the other two become "+2", while the total
  // still says 3.
  expect([line(0), line(0, true), line(1), line(2), line(3, true)]).toEqual([
    undefined,
    "Selected text",
    "Maps · Screenshot",
    "Maps +1 · 2 screenshots",
    "Maps +2 · 3 screenshots · Selected text",
  ]);
});
