/*
 * Checks how windows are recognised from handles, titles and process names that different sources
 * spell differently. The cases pair raw input with its normalised form, then show which loose
 * matches hold, which windows count as our own and how identity keys are put together.
 */
import { expect, it } from "vitest";
import {
  buildForegroundIdentityKey,
  buildStableWindowIdentity,
  canonicalWindowHandle,
  isOwnAppSource,
  isOwnAppWindow,
  isUsableWindowInfo,
  normalizeProcessKey,
  normalizeSourceText,
  sourceMentionsProcess,
  titlesLooselyMatch,
  windowHandleFromSourceId,
} from "./window-identity.ts";

// Handles are cut to 64 bits: -1 turns into sixteen f's, and 2 to the power of 64 plus 1 wraps
// round to 1.
it.each([
  ["1234", "4d2"],
  [" 0x4D2 ", "4d2"],
  ["-1", "f".repeat(16)],
  ["18446744073709551617", "1"],
  // The language itself would read each of these as a number.
  ["", ""],
  ["0x", ""],
  ["0b11", ""],
  ["1.5", ""],
  [null, ""],
])("reads the handle %j as %j", (handle, canonical) => {
  expect(canonicalWindowHandle(handle)).toBe(canonical);
});

it("finds the handle of a window that can be captured in its id", () => {
  expect(windowHandleFromSourceId("Window:1234:0")).toBe("4d2");
  expect(windowHandleFromSourceId("screen:0:0")).toBe("");
});

it("compares names without their decoration", () => {
  // The ".exe" goes only where the word ends, so "draft.executive" keeps its second half.
  expect(normalizeSourceText(" Notes.EXE – draft.executive (2) ")).toBe("notes draft executive 2");
  expect(normalizeProcessKey("Application Frame Host.exe")).toBe("frame host");
  // The whole key isn't in the name, but its word "sheets" is, and one word is enough.
  expect(sourceMentionsProcess({ name: "Budget - Calc Sheets" }, "sheets host")).toBe(true);
  expect(sourceMentionsProcess({ name: "Budget" }, "")).toBe(false);
  // The shorter title has 12 characters and clears the minimum of 8; "report" with 6 doesn't.
  expect(titlesLooselyMatch("report draft", "report draft 2 writer")).toBe(true);
  expect(titlesLooselyMatch("report", "report draft")).toBe(false);
  // Another window's picture would go to the cloud if only Latin letters counted.
  expect(normalizeSourceText("Отчёт – 2026")).toBe("отчёт 2026");
  expect(titlesLooselyMatch(normalizeSourceText("***"), normalizeSourceText("---"))).toBe(false);
});

it("knows our own windows, and no others", () => {
  expect(isOwnAppWindow({ title: "Copilot Chat" })).toBe(true);
  expect(isOwnAppWindow({ title: "", processName: "TOVRIN.exe" })).toBe(true);
  expect(isOwnAppSource({ name: "Tovrin overlay", sourceId: "window:1:0" })).toBe(true);
  expect(isOwnAppWindow({ title: "Overlay network.md", processName: "editor" })).toBe(false);
  expect(isOwnAppWindow(null)).toBe(false);
});

it("ties a selected text to its window, and notices another one in front", () => {
  // The handle keeps its spelling here, 0x included; the foreground key below uses the canonical
  // form.
  expect(buildStableWindowIdentity({ hwnd: " 0xAB ", title: "A" })).toBe("hwnd:0xab");
  expect(buildStableWindowIdentity({ hwnd: null, pid: 7, processName: "Edit ", title: "A" })).toBe(
    "window:7:edit:a",
  );
  expect(buildStableWindowIdentity({ title: "A" })).toBe("window:::a");
  expect(buildForegroundIdentityKey({ hwnd: "10", pid: 7, processName: "a.exe", title: "B" })).toBe(
    "a|a|b|7",
  );
  for (const nothing of [{}, null]) {
    expect(buildStableWindowIdentity(nothing)).toBe("");
    expect(buildForegroundIdentityKey(nothing)).toBe("");
    expect(isUsableWindowInfo(nothing)).toBe(false);
  }
});
