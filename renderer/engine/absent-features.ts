import type { LlmDiagnostics } from "../../src/shared/copilot/panel-messages.ts";
import type { TraceDetail } from "../../src/shared/history/trace-detail.ts";
import type { ActiveWindowInfo } from "../../src/shared/native/active-window-info.ts";
import type { SelectedTextCapture } from "../../src/shared/native/selected-text-capture.ts";
import type { OverlayAppBadge } from "../../src/shared/overlay/overlay-session.ts";
import type { CloudAudioRequest } from "./cloud/audio-request.ts";
import type { CopilotContextSnapshot, ScreenshotSeed } from "./copilot/copilot-context.ts";
import { createEmptySelectedTextCapture } from "./copilot/selected-text.ts";
import { state } from "./state/runtime-state.ts";

// Copilot's context and answers are not built yet. The engine calls them here, and
// only here, and is told that nothing is there.

const NO_COPILOT_MESSAGE = "Copilot is not available in this version.";

// ---- Copilot context

export function startCopilotPrefetchDuringRecording(
  _options: { forceRefresh?: boolean } = {},
): CopilotContextSnapshot {
  const snapshot: CopilotContextSnapshot = {
    windowInfoPromise: Promise.resolve(null),
    selectedTextPromise: Promise.resolve(createEmptySelectedTextCapture()),
    screenshotPromise: Promise.resolve(null),
    stageTimings: [],
  };
  state.copilotPrefetchState = snapshot;
  return snapshot;
}

export function clearCopilotPrefetchState(): void {
  state.copilotPrefetchState = null;
}

export function createBatchCopilotScreenshotSnapshot(): CopilotContextSnapshot {
  const snapshot = state.copilotPrefetchState ?? startCopilotPrefetchDuringRecording();
  state.batchCopilotContextSnapshot = snapshot;
  return snapshot;
}

export function clearBatchCopilotScreenshotSnapshot(): void {
  state.batchCopilotContextSnapshot = null;
}

export interface BatchCopilotContext {
  windowInfo: ActiveWindowInfo | null;
  screenshotDataUrl: string | null;
  screenshotSeed: ScreenshotSeed | null;
  appBadge: OverlayAppBadge | null;
}

export function resolveBatchCopilotScreenshotSnapshot(
  _snapshot: CopilotContextSnapshot | null,
): BatchCopilotContext {
  return { windowInfo: null, screenshotDataUrl: null, screenshotSeed: null, appBadge: null };
}

export interface CopilotRecordingContext {
  selectedTextCapture: SelectedTextCapture;
  windowInfo: ActiveWindowInfo | null;
  screenshotSeed: ScreenshotSeed | null;
  screenshotDataUrl: string | null;
  contextSelection: { includeScreenshot: boolean };
}

export async function resolveCopilotRecordingContext({
  includeScreenshot = true,
}: {
  selectedTextPromise?: Promise<SelectedTextCapture> | null;
  windowInfoPromise?: Promise<ActiveWindowInfo | null> | null;
  screenshotDataUrlPromise?: Promise<ScreenshotSeed | string | null> | null;
  includeScreenshot?: boolean;
  selectedTextTimeoutMs?: number;
  screenshotTimeoutMs?: number;
} = {}): Promise<CopilotRecordingContext> {
  return {
    selectedTextCapture: createEmptySelectedTextCapture(),
    windowInfo: null,
    screenshotSeed: null,
    screenshotDataUrl: null,
    contextSelection: { includeScreenshot },
  };
}

export function recordCopilotContextAvailabilityTrace(
  _stageTimings: TraceDetail[],
  _context: {
    windowInfo: ActiveWindowInfo | null;
    selectedTextCapture: SelectedTextCapture | null;
    screenshotDataUrl: string | null;
  },
): void {}

// ---- Copilot answers

export interface CopilotLlmRequest extends CloudAudioRequest {
  screenshotDataUrl?: string | null;
  selectedText?: SelectedTextCapture | null;
  streamDisplayToPanel?: boolean;
  panelSeed?: unknown;
}

export interface CopilotLlmResult {
  llmOutput: string;
  outputType: "paste" | "display";
  content: string;
  transcript: string;
  llmDiagnostics: LlmDiagnostics | null;
  traceDetails: TraceDetail[];
}

export async function processWithCopilotLlm(
  _request: CopilotLlmRequest,
): Promise<CopilotLlmResult> {
  throw new Error(NO_COPILOT_MESSAGE);
}

/** Whether the panel was told that its recording is over. */
export function notifyCopilotPanelRecordingDone(_record: Record<string, unknown>): boolean {
  return false;
}
