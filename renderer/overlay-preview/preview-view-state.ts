/*
 * Turns an untyped payload into a complete view state, so the code that draws the card can read it
 * without checks of its own. A bad value falls back to its own default and leaves the other fields
 * alone. Visibility is the exception, since it also depends on the cleaned text and the recognised
 * mode. The result then feeds the check for provisional words.
 */
import { BASE_OVERLAY_GEOMETRY, type Size } from "../../src/shared/overlay/overlay-geometry.ts";

export interface OverlayPreviewViewState {
  generation: number;
  sequence: number;
  sessionSequence: number;
  text: string;
  mode: "transcription" | "copilot" | "none";
  phase: "recording" | "processing" | "hidden";
  visible: boolean;
  transcriptFinal: boolean;
  presentationMode: "compact" | "full";
  size: Size;
  css: Record<string, string>;
}

type Fields = Record<string, unknown>;

/**
 * Arrays, null and primitives become an empty record, so reading a field from the result gives
 * undefined instead of throwing.
 */
const toFields = (value: unknown): Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value) ? { ...value } : {};

const toWhole = (value: unknown): number =>
  typeof value === "number" && Number.isFinite(value) ? Math.round(value) : 0;

/**
 * Zero and negative lengths take the fallback too, because a card needs a real extent.
 */
const toSide = (value: unknown, fallback: number): number =>
  typeof value === "number" && Number.isFinite(value) && value > 0 ? Math.round(value) : fallback;

/** Draws something of any payload: a card that has nothing to show stays invisible. */
export function normalizeOverlayPreviewState(payload: unknown): OverlayPreviewViewState {
  const fields = toFields(payload);
  const size = toFields(fields.size);
  const { mode, phase } = fields;
  // Trimming comes before the visibility test, so text of nothing but spaces counts as empty and
  // hides the card.
  const text = typeof fields.text === "string" ? fields.text.trim() : "";
  // An unrecognised mode becomes "none", which hides the card even when the payload asks for it to
  // be visible.
  const knownMode = mode === "transcription" || mode === "copilot" ? mode : "none";
  const { width, height } = BASE_OVERLAY_GEOMETRY.livePreview;
  return {
    generation: Math.max(0, toWhole(fields.generation)),
    sequence: toWhole(fields.sequence),
    sessionSequence: Math.max(0, toWhole(fields.sessionSequence)),
    text,
    mode: knownMode,
    phase: phase === "recording" || phase === "processing" ? phase : "hidden",
    visible: fields.visible === true && text !== "" && knownMode !== "none",
    transcriptFinal: fields.transcriptFinal === true,
    presentationMode: fields.presentationMode === "full" ? "full" : "compact",
    size: { width: toSide(size.width, width), height: toSide(size.height, height) },
    css: Object.fromEntries(
      Object.entries(toFields(fields.css)).filter(
        (entry): entry is [string, string] =>
          entry[0].startsWith("--overlay-") && typeof entry[1] === "string",
      ),
    ),
  };
}

/** The words may still change: the recording has ended, its final transcript is not there yet. */
export function isProvisional({ visible, phase, transcriptFinal }: OverlayPreviewViewState) {
  return visible && phase === "processing" && !transcriptFinal;
}
