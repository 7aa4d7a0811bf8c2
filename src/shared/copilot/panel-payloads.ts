/*
 * Guards the messages about a conversation and builds complete payloads from partial ones. The
 * guards are tables of field tests and only say yes or no; the builders then fill in defaults and
 * drop context that may not enter a conversation. Opening a session and updating one share the
 * same context step, so both treat window, selection and screenshots alike. The answer helpers
 * make the closing part of a result, to which session and transport are still to be added.
 */
import { type FieldTest, hasFields, isFlag, isText, isWhole, orNull } from "../field-tests.ts";
import { type ActiveWindowInfo, EMPTY_ACTIVE_WINDOW } from "../native/active-window-info.ts";
import { isByteBlock, isFiniteNumber } from "../value-kinds.ts";
import type {
  CopilotAnswer,
  CopilotChatOrigin,
  PanelContextUpdate,
  PanelContextUpdateRequest,
  PanelInitPayload,
  PanelLlmDelta,
  PanelLlmResult,
  PanelScreenshot,
  PanelSessionRequest,
  PanelTranscriptionDone,
  SelectedTextSeed,
} from "./panel-messages.ts";
import { normalizePanelSessionId } from "./panel-vocabulary.ts";
import { isUsableWindowInfo } from "./window-identity.ts";

// Each message about a conversation is checked when it crosses its channel, and made whole here.
// Whoever gets one can trust its type.

const isOneOf =
  (...names: string[]): FieldTest =>
  (value) =>
    names.includes(value as string);
const isTransport = isOneOf("request", "realtime", "batch");
const isOutputType = isOneOf("paste", "display");

const isScreenshot = hasFields({
  sourceId: isText,
  name: isText,
  type: isOneOf("window", "screen"),
  appName: isText,
  windowTitle: isText,
  hwnd: orNull(isText),
  appIconDataUrl: isText,
  dataUrl: isText,
} satisfies Record<keyof PanelScreenshot, FieldTest>);

/**
 * One table serves three kinds of message, so it covers the widest of them. The satisfies clause
 * makes a field without a test here a type error.
 */
const SESSION_FIELDS = {
  sessionId: isFiniteNumber,
  origin: isOneOf("hotkey", "tab"),
  transport: isTransport,
  requestId: isText,
  startedAt: isText,
  transcript: isText,
  transcriptRaw: isText,
  transcriptCleaned: isText,
  windowInfo: orNull(hasFields({ title: isText, processName: isText, hwnd: orNull(isText) })),
  selectedText: orNull(hasFields({ status: isText, text: isText, sourceIdentity: isText })),
  initialScreenshots: (value) => Array.isArray(value) && value.every(isScreenshot),
  screenshotDataUrl: orNull(isText),
  contextSelection: orNull(hasFields({ includeScreenshot: isFlag })),
  initialAssistantTurn: orNull(hasFields({ outputType: isOutputType, content: isText })),
  audio: orNull(
    hasFields({
      mimeType: isText,
      bytes: (value) => isByteBlock(value) || ArrayBuffer.isView(value),
    }),
  ),
  audioDurationMs: orNull(isFiniteNumber),
  deferPanelFocus: isFlag,
  autoStartRecording: isFlag,
  recordingAlreadyStarted: isFlag,
  source: isText,
  errorMessage: isText,
} satisfies Record<keyof PanelTranscriptionDone, FieldTest>;

/** A wish to open a session, what is added to one, or a recording that is done for one. */
export const isPanelSessionMessage = hasFields(SESSION_FIELDS);

export const isPanelLlmDelta = isWhole({
  sessionId: isFiniteNumber,
  text: isText,
  transport: isTransport,
} satisfies Partial<Record<keyof PanelLlmDelta, FieldTest>>);

/**
 * Unlike the session guard, this one needs its listed fields to be present: an answer without a
 * session id is refused.
 */
export const isPanelLlmResult = isWhole({
  sessionId: isFiniteNumber,
  transport: isTransport,
  success: isFlag,
  outputType: isOutputType,
  content: isText,
  errorMessage: orNull(isText),
  llmOutput: isText,
} satisfies Partial<Record<keyof PanelLlmResult, FieldTest>>);

/** Only a selection whose window is known gets into a conversation. */
export function normalizeSelectedTextSeed(
  capture: PanelSessionRequest["selectedText"] | undefined,
): SelectedTextSeed | null {
  // A seed has no "available" field, having been accepted before, so the flag is looked at only
  // where it exists.
  if (capture?.status !== "ok" || ("available" in capture && !capture.available)) return null;
  const { text, method, sourceIdentity, windowInfo, truncated, capturedAtMs } = capture;
  // Written as a negated comparison, the time test also refuses NaN and undefined. Trimming serves
  // the blank test only; the text itself keeps its spaces.
  if (!text.trim() || !sourceIdentity || !windowInfo || !(capturedAtMs > 0)) return null;
  // Naming the fields keeps whatever else a capture carries out of the session.
  return { text, status: "ok", method, sourceIdentity, windowInfo, truncated, capturedAtMs };
}

export const MAX_SCREENSHOTS = 6;

export const isImageDataUrl = (value: string | null): value is string =>
  value?.startsWith("data:image/") === true;

/** The first six different pictures. */
export function normalizeInitialScreenshots<Screenshot extends PanelScreenshot>(
  screenshots: readonly Screenshot[],
): Screenshot[] {
  const kept = new Map<string, Screenshot>();
  for (const screenshot of screenshots) {
    // The same data from two sources counts as two pictures here, while the list for the cloud
    // goes by data alone.
    const key = `${screenshot.sourceId}::${screenshot.dataUrl}`;
    if (isImageDataUrl(screenshot.dataUrl) && !kept.has(key)) kept.set(key, screenshot);
  }
  // Cutting comes after filtering, so duplicates and unusable addresses don't use up places. A Map
  // keeps insertion order, which makes these the earliest ones.
  return [...kept.values()].slice(0, MAX_SCREENSHOTS);
}

/** The pictures that may leave for the cloud, each once. */
export function getScreenshotDataUrls(
  screenshots: readonly PanelScreenshot[],
  fallbackDataUrl: string | null = null,
): string[] {
  const all = [...screenshots.map(({ dataUrl }) => dataUrl), fallbackDataUrl];
  return [...new Set(all.filter(isImageDataUrl))];
}

/** Null also for a record that names no window: it says only what could not be captured. */
function toWindowInfo(
  window: Partial<ActiveWindowInfo> | null | undefined,
): ActiveWindowInfo | null {
  // The empty record supplies the fields the request leaves out: a window with just the title
  // "Editor" gets a null handle.
  return window && isUsableWindowInfo(window) ? { ...EMPTY_ACTIVE_WINDOW, ...window } : null;
}

/**
 * A valid selection brings its own window, which replaces the one in the request, so text and
 * window can't disagree.
 */
function buildContext(request: PanelSessionRequest | PanelContextUpdateRequest) {
  // A missing or null choice counts as yes; just an explicit false switches screenshots off.
  const includeScreenshot = request.contextSelection?.includeScreenshot !== false;
  const selectedText = normalizeSelectedTextSeed(request.selectedText);
  return {
    windowInfo: selectedText?.windowInfo ?? toWindowInfo(request.windowInfo),
    selectedText,
    initialScreenshots: includeScreenshot
      ? normalizeInitialScreenshots(request.initialScreenshots ?? [])
      : [],
    contextSelection: { includeScreenshot },
  };
}

export function buildPanelInitPayload(
  request: PanelSessionRequest,
  defaultOrigin: CopilotChatOrigin,
): PanelInitPayload {
  // Defaults apply to null and undefined only, so an empty string or false given by the request
  // stays. A session id in the request is not carried over.
  return {
    // The controller gives it its number.
    sessionId: 0,
    origin: request.origin ?? defaultOrigin,
    transport: request.transport ?? "request",
    requestId: request.requestId ?? "",
    startedAt: request.startedAt ?? "",
    transcript: request.transcript ?? "",
    transcriptRaw: request.transcriptRaw ?? "",
    transcriptCleaned: request.transcriptCleaned ?? "",
    ...buildContext(request),
    initialAssistantTurn: request.initialAssistantTurn ?? null,
    audio: request.audio ?? null,
    audioDurationMs: request.audioDurationMs ?? null,
    deferPanelFocus: request.deferPanelFocus ?? false,
    autoStartRecording: request.autoStartRecording ?? false,
    recordingAlreadyStarted: request.recordingAlreadyStarted ?? false,
  };
}

export function buildPanelContextUpdatePayload(
  request: PanelContextUpdateRequest,
): PanelContextUpdate {
  // An id that is no positive number becomes 0, and 2.6 becomes 3.
  return { sessionId: normalizePanelSessionId(request.sessionId), ...buildContext(request) };
}

type AnswerEnd = Omit<PanelLlmResult, "sessionId" | "transport">;

/** The last word on a question, with its answer. */
export const completeAnswer = ({ outputType, content }: CopilotAnswer): AnswerEnd => ({
  success: true,
  outputType,
  content,
  errorMessage: null,
  llmOutput: content,
  streamState: "idle",
});

/** The last word on a question that has no answer, or none that is whole. */
export const failAnswer = (errorMessage: string): AnswerEnd => ({
  success: false,
  outputType: "display",
  content: "",
  errorMessage,
  llmOutput: "",
  streamState: "idle",
});
