/*
 * Checks how the panel's payload functions complete and filter a request, and which messages their
 * guards let through. The cases start from a shared screenshot builder and a shared valid
 * selection. Nothing is changed in place, so their order doesn't matter.
 */
import { expect, it } from "vitest";
import type { PanelScreenshot, PanelSessionRequest, SelectedTextSeed } from "./panel-messages.ts";
import {
  buildPanelContextUpdatePayload,
  buildPanelInitPayload,
  completeAnswer,
  getScreenshotDataUrls,
  isPanelLlmResult,
  isPanelSessionMessage,
} from "./panel-payloads.ts";

/**
 * The default address passes the image test. The source id is part of the key, so two ids make two
 * different pictures even with the same data.
 */
const picture = (sourceId: string, dataUrl = "data:image/png;base64,AA=="): PanelScreenshot => ({
  sourceId,
  name: "Plan",
  type: "window",
  appName: "Editor",
  windowTitle: "Plan",
  hwnd: "7",
  appIconDataUrl: "",
  dataUrl,
});
const MAIL = { title: "Mail", processName: "mail.exe" } as SelectedTextSeed["windowInfo"];
const selection: SelectedTextSeed = {
  status: "ok",
  text: " the plan ",
  method: "uia_textpattern",
  sourceIdentity: "hwnd:7",
  windowInfo: MAIL,
  truncated: false,
  capturedAtMs: 12,
};

it("makes a whole session of nothing", () => {
  expect(buildPanelInitPayload({}, "tab")).toEqual({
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
  const expected = { windowInfo: MAIL, selectedText: selection };
  expect(buildPanelInitPayload(given, "hotkey")).toMatchObject(expected);
  expect(buildPanelContextUpdatePayload(given)).toMatchObject({ sessionId: 3, ...expected });
});

it.each([
  { text: " " },
  { status: "source_changed" },
  { available: false },
  { sourceIdentity: "" },
  { windowInfo: null },
  { capturedAtMs: 0 },
])("lets no selection of unknown origin into a conversation: %j", (changes) => {
  // Each case breaks one condition of a valid selection. The window then falls back to the
  // request's own, whose null handle comes from the empty record it is merged over.
  const selectedText = { ...selection, ...changes } as SelectedTextSeed;
  const given = { windowInfo: { title: "Editor" }, selectedText };
  const expected = { selectedText: null, windowInfo: { title: "Editor", hwnd: null } };
  expect(buildPanelInitPayload(given, "tab")).toMatchObject(expected);
});

it("keeps the first six different pictures, and none when they are switched off", () => {
  const names = ["a", "a", "b", "c", "d", "e", "f", "g"];
  // Of nine pictures, the one with an empty address and the second "a" drop out, seven remain, and
  // the limit cuts off "g".
  const initialScreenshots = [picture("x", ""), ...names.map((name) => picture(name))];
  const kept = buildPanelInitPayload({ initialScreenshots }, "tab").initialScreenshots;
  expect(kept.map(({ sourceId }) => sourceId)).toEqual(["a", "b", "c", "d", "e", "f"]);
  const contextSelection = { includeScreenshot: false };
  const without = buildPanelInitPayload({ initialScreenshots, contextSelection }, "tab");
  expect(without).toMatchObject({ initialScreenshots: [], contextSelection });
});

it("sends nothing but pictures to the cloud, each once", () => {
  const { dataUrl } = picture("a");
  // The web address is filtered out, and the fallback equals the address of "a", so one entry is
  // left.
  const screenshots = [picture("b", "https://example.com/a.png"), picture("a")];
  expect(getScreenshotDataUrls(screenshots, dataUrl)).toEqual([dataUrl]);
});

// An empty message passes because fields may be absent, and an unknown one such as "later" is let
// through; a known field with a wrong value refuses the whole message.
it.each<[object, boolean]>([
  [{}, true],
  [{ selectedText: selection, initialScreenshots: [picture("a")], windowInfo: MAIL }, true],
  [{ audio: { mimeType: "audio/wav", bytes: new Uint8Array(2) }, later: 5 }, true],
  [{ transcript: 5 }, false],
  [{ transport: "pigeon" }, false],
  [{ initialScreenshots: [{ dataUrl: 5 }] }, false],
  [{ initialAssistantTurn: { outputType: "insert" } }, false],
  [{ windowInfo: "Mail" }, false],
  [{ audioDurationMs: "900" }, false],
])("takes %j for a session's message: %s", (message: PanelSessionRequest, isMessage) => {
  expect(isPanelSessionMessage(message)).toBe(isMessage);
});

it("takes no answer that doesn't say whose it is", () => {
  // The helper gives no session id or transport, so they are added here. Empty content is still
  // text and passes; null doesn't.
  const answer = { transport: "batch", ...completeAnswer({ outputType: "display", content: "" }) };
  expect(isPanelLlmResult({ ...answer, sessionId: 3 })).toBe(true);
  expect(isPanelLlmResult(answer)).toBe(false);
  expect(isPanelLlmResult({ ...answer, sessionId: 3, content: null })).toBe(false);
});
