import type { LiveTranscriptPreviewMode } from "../../shared/overlay/overlay-config.ts";
import {
  createOverlayGeometry,
  type OverlayGeometry,
} from "../../shared/overlay/overlay-geometry.ts";
import type {
  OverlayPreviewPresentationMode,
  OverlayPreviewState,
} from "../../shared/overlay/overlay-payload.ts";
import {
  normalizeOverlaySession,
  type OverlayPhase,
} from "../../shared/overlay/overlay-session.ts";

const MAX_CONTENT_HEIGHT = 8192;

export function resolveOverlayPreviewPresentationMode(
  configuredMode: LiveTranscriptPreviewMode,
  temporaryMode: OverlayPreviewPresentationMode | null = null,
): LiveTranscriptPreviewMode {
  return configuredMode === "off" ? "off" : (temporaryMode ?? configuredMode);
}

/** Dictations and copilot questions have a preview; meetings, toasts and the mini bar have none. */
export function buildOverlayPreviewPayload(
  payload: unknown,
  options: {
    generation?: number;
    liveTranscriptPreviewMode?: LiveTranscriptPreviewMode;
    temporaryPresentationMode?: OverlayPreviewPresentationMode | null;
    geometry?: OverlayGeometry;
    sequence?: number;
    sessionSequence?: number;
  } = {},
): OverlayPreviewState {
  const session = normalizeOverlaySession(payload);
  const presentation = resolveOverlayPreviewPresentationMode(
    options.liveTranscriptPreviewMode ?? "off",
    options.temporaryPresentationMode,
  );
  const phase =
    session.phase === "recording" || session.phase === "processing" ? session.phase : "hidden";
  const mode =
    session.mode === "transcription" || session.mode === "copilot" ? session.mode : "none";
  const transcript = session.overlay?.liveTranscriptPreview;
  const text = typeof transcript === "string" ? transcript.trim() : "";
  const visible = presentation !== "off" && phase !== "hidden" && mode !== "none" && text !== "";
  const geometry = options.geometry ?? createOverlayGeometry();
  return {
    generation: options.generation ?? 0,
    sequence: options.sequence ?? 0,
    sessionSequence: options.sessionSequence ?? 0,
    sourceSequence: session.sequence,
    phase,
    visible,
    text: visible ? text : "",
    mode: visible ? mode : "none",
    transcriptFinal: visible && session.overlay?.liveTranscriptPreviewFinal === true,
    presentationMode: presentation === "full" ? "full" : "compact",
    size: { ...geometry.livePreview },
    css: { ...geometry.css },
  };
}

/** Null unless the report is about the latest payload. */
export function normalizeOverlayPreviewContentHeightReport(
  report: { sequence?: unknown; height?: unknown },
  currentSequence: number,
): number | null {
  const height = Math.round(Number(report?.height ?? Number.NaN));
  const isCurrent = report?.sequence === currentSequence;
  return isCurrent && height > 0 && height <= MAX_CONTENT_HEIGHT ? height : null;
}

export function shouldResetOverlayPreviewRecordingState(
  previousPhase: OverlayPhase,
  nextPhase: OverlayPhase,
): boolean {
  return previousPhase !== "recording" && nextPhase === "recording";
}
