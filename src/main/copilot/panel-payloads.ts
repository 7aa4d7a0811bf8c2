import type {
  CopilotChatOrigin,
  PanelContextUpdate,
  PanelInitPayload,
  PanelScreenshot,
  SelectedTextSeed,
} from "../../shared/copilot/panel-messages.ts";
import {
  normalizeCopilotOutputType,
  normalizeCopilotTransport,
  normalizePanelSessionId,
} from "../../shared/copilot/panel-vocabulary.ts";
import type { BinaryAttachment } from "../../shared/history/history-entry-payload.ts";
import type { ActiveWindowInfo } from "../../shared/native/active-window-info.ts";
import { trimmed } from "../../shared/trimmed.ts";
import { fieldsOf, isRecord } from "../../shared/value-kinds.ts";

// What a page says of a conversation, made into the whole records that the panel relies on.

const MAX_PANEL_SCREENSHOTS = 6;

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

function recordOrNull<Shape>(value: unknown): Shape | null {
  return isRecord(value) ? (value as Shape) : null;
}

function normalizeChatOrigin(value: unknown, fallback: CopilotChatOrigin): CopilotChatOrigin {
  return value === "hotkey" || value === "tab" ? value : fallback;
}

function normalizeAudioDurationMs(value: unknown): number | null {
  const duration = value === null || value === "" ? Number.NaN : Number(value);
  return Number.isFinite(duration) && duration >= 0 ? Math.round(duration) : null;
}

/** Only a selection whose window is known gets into a conversation. */
function normalizeSelectedTextSeed(value: unknown): SelectedTextSeed | null {
  const capture = fieldsOf(value);
  const text = trimmed(capture.text);
  const sourceIdentity = trimmed(capture.sourceIdentity);
  const windowInfo = recordOrNull<ActiveWindowInfo>(capture.windowInfo);
  const capturedAtMs = Number(capture.capturedAtMs);
  const isAccepted = capture.status === "ok" && capture.available !== false;
  if (!isAccepted || !text || !sourceIdentity || !windowInfo) return null;
  if (!Number.isFinite(capturedAtMs) || capturedAtMs <= 0) return null;
  return {
    text,
    status: "ok",
    method: trimmed(capture.method) || "unknown",
    sourceIdentity,
    windowInfo,
    truncated: capture.truncated === true,
    capturedAtMs: Math.round(capturedAtMs),
  };
}

function normalizePanelScreenshot(entry: unknown, position: number): PanelScreenshot | null {
  const given = fieldsOf(entry);
  const dataUrl = trimmed(given.dataUrl);
  if (!dataUrl) return null;
  const sourceId = trimmed(given.sourceId) || `screenshot-${position}`;
  const namedType = sourceId.toLowerCase().startsWith("screen:") ? "screen" : "window";
  return {
    sourceId,
    name: trimmed(given.name) || "Screenshot",
    type: given.type === "window" || given.type === "screen" ? given.type : namedType,
    appName: trimmed(given.appName),
    windowTitle: trimmed(given.windowTitle),
    hwnd: trimmed(given.hwnd) || null,
    appIconDataUrl: trimmed(given.appIconDataUrl),
    dataUrl,
  };
}

export function normalizeInitialScreenshots(entries: unknown): PanelScreenshot[] {
  const kept = new Map<string, PanelScreenshot>();
  for (const [index, entry] of (Array.isArray(entries) ? entries : []).entries()) {
    if (kept.size === MAX_PANEL_SCREENSHOTS) break;
    const screenshot = normalizePanelScreenshot(entry, index + 1);
    if (!screenshot) continue;
    const key = `${screenshot.sourceId}::${screenshot.dataUrl}`;
    if (!kept.has(key)) kept.set(key, screenshot);
  }
  return [...kept.values()];
}

/** The pictures that may leave for the cloud, each once. */
export function getScreenshotDataUrls(
  screenshots: readonly { dataUrl: string }[],
  fallbackDataUrl?: unknown,
): string[] {
  const all = [...screenshots.map(({ dataUrl }) => dataUrl), fallbackDataUrl].map(trimmed);
  return [...new Set(all.filter((dataUrl) => dataUrl.startsWith("data:image/")))];
}

function normalizeContext(request: Record<string, unknown>) {
  const includeScreenshot = fieldsOf(request.contextSelection).includeScreenshot !== false;
  return {
    selectedText: normalizeSelectedTextSeed(request.selectedText),
    initialScreenshots: includeScreenshot
      ? normalizeInitialScreenshots(request.initialScreenshots)
      : [],
    contextSelection: { includeScreenshot },
  };
}

export function buildPanelInitPayload(
  payload: unknown,
  defaultOrigin: CopilotChatOrigin,
): PanelInitPayload {
  const given = fieldsOf(payload);
  const context = normalizeContext(given);
  const answer = recordOrNull<Record<string, unknown>>(given.initialAssistantTurn);
  return {
    sessionId: normalizePanelSessionId(given.sessionId),
    origin: normalizeChatOrigin(given.origin, defaultOrigin),
    transport: normalizeCopilotTransport(given.transport),
    requestId: textOf(given.requestId),
    startedAt: textOf(given.startedAt),
    transcript: textOf(given.transcript),
    transcriptRaw: textOf(given.transcriptRaw),
    transcriptCleaned: textOf(given.transcriptCleaned),
    windowInfo: context.selectedText?.windowInfo ?? recordOrNull(given.windowInfo),
    ...context,
    initialAssistantTurn: answer && {
      outputType: normalizeCopilotOutputType(answer.outputType),
      content: textOf(answer.content),
    },
    audio: recordOrNull<BinaryAttachment>(given.audio),
    audioDurationMs: normalizeAudioDurationMs(given.audioDurationMs ?? null),
    deferPanelFocus: given.deferPanelFocus === true,
    autoStartRecording: given.autoStartRecording === true,
    recordingAlreadyStarted: given.recordingAlreadyStarted === true,
  };
}

export function buildPanelContextUpdatePayload(payload: unknown): PanelContextUpdate {
  const given = fieldsOf(payload);
  const context = normalizeContext(given);
  return {
    sessionId: normalizePanelSessionId(given.sessionId),
    windowInfo: context.selectedText?.windowInfo ?? recordOrNull(given.windowInfo),
    ...context,
  };
}
