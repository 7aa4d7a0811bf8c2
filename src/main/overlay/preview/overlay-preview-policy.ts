/*
 * Holds the rules for the live transcript card: what its page is sent, which height reports count
 * and when a new recording begins. The functions keep no state; settings, counters and the
 * temporary mode come in as arguments.
 */
import type { LiveTranscriptPreviewMode } from "../../../shared/overlay/overlay-config.ts";
import type { OverlayGeometry } from "../../../shared/overlay/overlay-geometry.ts";
import type {
  OverlayPayload,
  OverlayPreviewPresentationMode,
  OverlayPreviewState,
} from "../../../shared/overlay/overlay-payload.ts";
import type { OverlayPhase } from "../../../shared/overlay/overlay-session.ts";

const MAX_CONTENT_HEIGHT = 8192;

function resolveOverlayPreviewPresentationMode(
  configuredMode: LiveTranscriptPreviewMode,
  temporaryMode: OverlayPreviewPresentationMode | null,
): LiveTranscriptPreviewMode {
  // Off in the settings beats any temporary choice; compact in the settings with a temporary full
  // gives full.
  return configuredMode === "off" ? "off" : (temporaryMode ?? configuredMode);
}

/** Dictations and copilot questions have a preview; meetings, toasts and the mini bar have none. */
export function buildOverlayPreviewPayload(
  payload: OverlayPayload,
  options: {
    generation: number;
    liveTranscriptPreviewMode: LiveTranscriptPreviewMode;
    temporaryPresentationMode: OverlayPreviewPresentationMode | null;
    geometry: OverlayGeometry;
    sequence: number;
    sessionSequence: number;
  },
): OverlayPreviewState {
  const presentation = resolveOverlayPreviewPresentationMode(
    options.liveTranscriptPreviewMode,
    options.temporaryPresentationMode,
  );
  // For other phases this is null, and phase, mode and text below fall back to hidden, none and
  // empty.
  const speech = payload.phase === "recording" || payload.phase === "processing" ? payload : null;
  const mode = speech && speech.mode !== "meeting" ? speech.mode : "none";
  const text = speech?.overlay?.liveTranscriptPreview?.trim() ?? "";
  const visible = presentation !== "off" && mode !== "none" && text !== "";
  // With the preview off, presentationMode still says compact; it is visible that keeps the card
  // away.
  return {
    generation: options.generation,
    sequence: options.sequence,
    sessionSequence: options.sessionSequence,
    sourceSequence: payload.sequence,
    phase: speech?.phase ?? "hidden",
    visible,
    text: visible ? text : "",
    mode: visible ? mode : "none",
    transcriptFinal: visible && speech?.overlay?.liveTranscriptPreviewFinal === true,
    presentationMode: presentation === "full" ? "full" : "compact",
    size: options.geometry.livePreview,
    css: options.geometry.css,
  };
}

/** Null unless the report is about the latest payload. */
export function normalizeOverlayPreviewContentHeightReport(
  report: { sequence: number; height: number },
  currentSequence: number,
): number | null {
  // Rounding comes before the range check: 0.4 becomes 0 and is refused, 8192.4 becomes 8192 and
  // passes. NaN fails both comparisons.
  const height = Math.round(report.height);
  const isCurrent = report.sequence === currentSequence;
  return isCurrent && height > 0 && height <= MAX_CONTENT_HEIGHT ? height : null;
}

export function shouldResetOverlayPreviewRecordingState(
  previousPhase: OverlayPhase,
  nextPhase: OverlayPhase,
): boolean {
  // Processing to recording counts as a new start; recording to recording does not, so repeated
  // states keep what belongs to the running recording.
  return previousPhase !== "recording" && nextPhase === "recording";
}
