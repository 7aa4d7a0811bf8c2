import { expect, it } from "vitest";
import {
  buildPanelContextUpdatePayload,
  buildPanelInitPayload,
  getScreenshotDataUrls,
  normalizeInitialScreenshots,
} from "./panel-payloads.ts";

const picture = (name: string) => ({ sourceId: name, dataUrl: `data:image/png;base64,${name}` });
const selection = {
  status: "ok",
  text: " the plan ",
  sourceIdentity: "hwnd:7",
  windowInfo: { title: "Mail" },
  capturedAtMs: 12.6,
};

it("makes a whole session of nothing", () => {
  expect(buildPanelInitPayload(null, "tab")).toEqual({
    sessionId: 0,
    origin: "tab",
    transport: "request",
    requestId: "",
    startedAt: "",
    transcript: "",
    transcriptRaw: "",
    transcriptCleaned: "",
    windowInfo: null,
    selectedText: null,
    initialScreenshots: [],
    contextSelection: { includeScreenshot: true },
    initialAssistantTurn: null,
    audio: null,
    audioDurationMs: null,
    deferPanelFocus: false,
    autoStartRecording: false,
    recordingAlreadyStarted: false,
  });
});

it("takes the selection's own window for the question's window", () => {
  const given = { sessionId: 3, windowInfo: { title: "Editor" }, selectedText: selection };
  const selectedText = { text: "the plan", capturedAtMs: 13, method: "unknown", truncated: false };
  const expected = { sessionId: 3, windowInfo: { title: "Mail" }, selectedText };
  expect(buildPanelInitPayload(given, "hotkey")).toMatchObject(expected);
  expect(buildPanelContextUpdatePayload(given)).toMatchObject(expected);
});

it.each([
  "the plan",
  { ...selection, text: " " },
  { ...selection, status: "source_changed" },
  { ...selection, available: false },
  { ...selection, sourceIdentity: "" },
  { ...selection, windowInfo: null },
  { ...selection, capturedAtMs: 0 },
])("lets no selection of unknown origin into a conversation: %j", (selectedText) => {
  const given = { windowInfo: { title: "Editor" }, selectedText };
  const expected = { selectedText: null, windowInfo: { title: "Editor" } };
  expect(buildPanelInitPayload(given, "tab")).toMatchObject(expected);
});

it("keeps the first six different pictures, and none when they are switched off", () => {
  const names = ["a", "a", "b", "c", "d", "e", "f", "g"];
  const initialScreenshots = names.map(picture);
  const kept = buildPanelInitPayload({ initialScreenshots }, "tab").initialScreenshots;
  expect(kept.map(({ sourceId }) => sourceId)).toEqual(["a", "b", "c", "d", "e", "f"]);
  const contextSelection = { includeScreenshot: false };
  const without = buildPanelInitPayload({ initialScreenshots, contextSelection }, "tab");
  expect(without).toMatchObject({ initialScreenshots: [], contextSelection });
});

it("names what a picture doesn't say of itself", () => {
  const dataUrl = "data:image/png;base64,AA==";
  const entries = [{ sourceId: "Screen:1", dataUrl }, null, { name: " ", dataUrl }, { name: "x" }];
  expect(normalizeInitialScreenshots(entries)).toMatchObject([
    { sourceId: "Screen:1", name: "Screenshot", type: "screen", hwnd: null },
    { sourceId: "screenshot-3", name: "Screenshot", type: "window" },
  ]);
});

it("sends nothing but pictures to the cloud, each once", () => {
  const dataUrl = "data:image/png;base64,AA==";
  const screenshots = [{ dataUrl: "https://example.com/a.png" }, { dataUrl }];
  expect(getScreenshotDataUrls(screenshots, ` ${dataUrl} `)).toEqual([dataUrl]);
});

it.each([
  ["", null],
  [undefined, null],
  [-5, null],
  ["1234.6", 1235],
  [0, 0],
])("reads an audio duration of %j as %j", (audioDurationMs, expected) => {
  expect(buildPanelInitPayload({ audioDurationMs }, "tab").audioDurationMs).toBe(expected);
});
