import { appendTraceDetailTiming } from "../../../src/shared/history/history-entry-payload.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import type { SelectedTextCapture } from "../../../src/shared/native/selected-text-capture.ts";
import {
  notifyCopilotPanelRecordingDone,
  recordCopilotContextAvailabilityTrace,
  resolveBatchCopilotScreenshotSnapshot,
  resolveCopilotRecordingContext,
} from "../absent-features.ts";
import { shouldUseCloudCopilotPipeline } from "../cloud/routing.ts";
import type { Transcript } from "../cloud/transcribe-audio.ts";
import type { CopilotContextSnapshot, ScreenshotSeed } from "../copilot/copilot-context.ts";
import { buildPanelInitialScreenshots } from "../copilot/panel-screenshots.ts";
import {
  createEmptySelectedTextCapture,
  normalizeSelectedTextCapture,
} from "../copilot/selected-text.ts";
import { type DesktopSource, selectScreenshotFromSources } from "../pill/app-badge.ts";
import { getCopilotOverlayOptions } from "../pill/overlay-publication.ts";
import { showRuntimeFailureToast } from "../pill/toasts.ts";
import { appendTraceDetails } from "../session/diagnostics.ts";
import { setError } from "../state/dictation-panel.ts";
import {
  COPILOT_SCREENSHOT_WAIT_MS,
  COPILOT_SELECTED_TEXT_WAIT_MS,
  state,
} from "../state/runtime-state.ts";
import {
  getDeliveryTriggerContext,
  type StoppedRecording,
  wasCanceledWhileProcessing,
} from "./stopped-recording.ts";

const COPILOT_CLOUD_SELECTED_TEXT_WAIT_MS = 1000;

/** What surrounds the question, asked for at the stop and awaited when the answer needs it. */
export interface CopilotContextRequest {
  windowInfo: Promise<ActiveWindowInfo | null>;
  selectedText: Promise<SelectedTextCapture>;
  screenshot: Promise<ScreenshotSeed | string | null> | null;
}

async function captureSelectedText(
  windowInfo: Promise<ActiveWindowInfo | null>,
): Promise<SelectedTextCapture> {
  const hwnd = (await windowInfo)?.hwnd;
  try {
    const capture = await bridge().captureSelectedText({
      allowClipboardFallback: true,
      ...(hwnd ? { targetHwnd: hwnd } : {}),
    });
    return normalizeSelectedTextCapture(capture);
  } catch (failure) {
    return createEmptySelectedTextCapture({ error: (failure as Error).message });
  }
}

async function captureScreenshot(
  windowInfo: Promise<ActiveWindowInfo | null>,
): Promise<ScreenshotSeed | null> {
  const options = { includeThumbnails: false, includeWindowMeta: true, includeWindowIcons: true };
  const sources = await bridge()
    .getDesktopSources(["window"], options)
    .catch(() => []);
  try {
    return selectScreenshotFromSources(await windowInfo, sources as DesktopSource[]);
  } catch (failure) {
    console.warn("Screenshot capture failed.", (failure as Error).message);
    return null;
  }
}

/** Prefers what was captured while the user spoke; only what is missing is asked for now. */
export function requestCopilotContext(stopped: StoppedRecording): CopilotContextRequest {
  const { recording } = stopped;
  const isBatch = recording.activeRecordingTransport === "batch";
  const prefetch: CopilotContextSnapshot | null = isBatch ? null : state.copilotPrefetchState;
  appendTraceDetails(recording.stageTimings, prefetch?.stageTimings);
  const includeScreenshot =
    stopped.mode === "copilotChat" || getCopilotOverlayOptions().includeScreenshot;
  stopped.includeScreenshot = includeScreenshot;
  if (isBatch && stopped.mode === "copilot") {
    const batch = resolveBatchCopilotScreenshotSnapshot(recording.batchCopilotContextSnapshot);
    const windowInfo = Promise.resolve(batch.windowInfo);
    return {
      windowInfo,
      selectedText: captureSelectedText(windowInfo),
      screenshot: includeScreenshot ? Promise.resolve(batch.screenshotDataUrl) : null,
    };
  }
  const windowInfo =
    prefetch?.windowInfoPromise ??
    bridge()
      .getActiveWindowInfo()
      .catch(() => null);
  return {
    windowInfo,
    selectedText: prefetch?.selectedTextPromise ?? captureSelectedText(windowInfo),
    screenshot: includeScreenshot
      ? (prefetch?.screenshotPromise ?? captureScreenshot(windowInfo))
      : null,
  };
}

export async function collectCopilotContext(
  stopped: StoppedRecording,
  request: CopilotContextRequest,
): Promise<void> {
  const { stageTimings } = stopped.recording;
  const isCloudAnswer = usesCloudCopilot(stopped);
  const startedAtMs = Date.now();
  const context = await resolveCopilotRecordingContext({
    selectedTextPromise: request.selectedText,
    windowInfoPromise: request.windowInfo,
    screenshotDataUrlPromise: request.screenshot,
    includeScreenshot: stopped.includeScreenshot,
    selectedTextTimeoutMs: isCloudAnswer
      ? COPILOT_CLOUD_SELECTED_TEXT_WAIT_MS
      : COPILOT_SELECTED_TEXT_WAIT_MS,
    screenshotTimeoutMs: COPILOT_SCREENSHOT_WAIT_MS,
  });
  stopped.windowInfo = context.windowInfo;
  stopped.selectedTextCapture = context.selectedTextCapture;
  stopped.screenshotSeed = context.screenshotSeed;
  stopped.screenshotDataUrl = stopped.includeScreenshot ? context.screenshotDataUrl : null;
  appendTraceDetailTiming(stageTimings, "copilot_context_collection", startedAtMs);
  recordCopilotContextAvailabilityTrace(stageTimings, stopped);
}

export function opensChatFromCopilot({ mode, stopIntent }: StoppedRecording): boolean {
  return mode === "copilot" && stopIntent === "open_chat";
}

/** The question is not answered here: the panel takes it over. */
export function goesToChat(stopped: StoppedRecording): boolean {
  return stopped.mode === "copilotChat" || opensChatFromCopilot(stopped);
}

export function usesCloudCopilot(stopped: StoppedRecording): boolean {
  return (
    stopped.mode === "copilot" && !opensChatFromCopilot(stopped) && shouldUseCloudCopilotPipeline()
  );
}

/** What the copilot's panel and logs say of how the request travelled. */
export function getPanelTransport(stopped: StoppedRecording): "batch" | "request" {
  return stopped.preparedExecutionSession ? "batch" : "request";
}

/** A question whose transcript fails still opens the chat, with what is known. */
async function adoptTranscript(
  stopped: StoppedRecording,
  transcript: Promise<Transcript> | null,
): Promise<void> {
  try {
    const { text = "", traceDetails } = (await transcript) ?? {};
    Object.assign(stopped.result, {
      rawText: text,
      cleanedText: text,
      llmInputText: text,
      finalText: text,
    });
    appendTraceDetails(stopped.recording.stageTimings, traceDetails);
  } catch (failure) {
    if (wasCanceledWhileProcessing(stopped)) return;
    const reason = (failure as Error).message;
    const message = `Transcription failed before opening Copilot Chat: ${reason}`;
    console.warn("Transcription failed before opening Copilot Chat:", reason);
    setError(message);
    showRuntimeFailureToast(message, {
      title: "Copilot Chat fallback failed",
      dedupeKey: "recording:copilot_chat_transcription_prefetch_failed",
    });
  }
}

function isAskedForByPanel({ recording }: StoppedRecording): boolean {
  const trigger = getDeliveryTriggerContext(recording);
  const events = [trigger?.event, recording.trigger?.event];
  return trigger?.source === "copilot-panel" || events.includes("toggle-copilot");
}

/** The spoken question goes to the chat panel, which answers it there. */
export async function handOverToChat(
  stopped: StoppedRecording,
  context: CopilotContextRequest,
  transcript: Promise<Transcript> | null,
): Promise<void> {
  await Promise.all([
    adoptTranscript(stopped, transcript),
    collectCopilotContext(stopped, context),
  ]);
  if (wasCanceledWhileProcessing(stopped)) return;
  const { mode, result, screenshotDataUrl, selectedTextCapture, windowInfo } = stopped;
  const record = {
    transport: getPanelTransport(stopped),
    requestId: stopped.traceId,
    startedAt: new Date(stopped.stopRequestedAtMs).toISOString(),
    transcript: result.llmInputText,
    transcriptRaw: result.rawText,
    transcriptCleaned: result.llmInputText,
    windowInfo,
    selectedText: selectedTextCapture,
    audioDurationMs: stopped.audioDurationMs,
  };
  if (mode === "copilotChat" && isAskedForByPanel(stopped)) {
    notifyCopilotPanelRecordingDone(record);
    return;
  }
  bridge().copilotChatRecordingDone({
    ...record,
    origin: "hotkey",
    initialScreenshots: buildPanelInitialScreenshots(stopped),
    screenshotDataUrl,
    contextSelection: { includeScreenshot: stopped.includeScreenshot },
    audio: await stopped.getAudioAttachment(),
  });
}
