import type { MeetingCaptureMode } from "../settings/app-config.ts";
import { fieldsOf, isFiniteNumber } from "../value-kinds.ts";

export type MeetingSource = "mic" | "system";

/** A stretch in which one side was not heard. */
export type MeetingTranscriptGap = {
  source: MeetingSource;
  startedAtMs: number;
  /** Null while it lasts. */
  endedAtMs: number | null;
};

/** What a transcript lacks, in seconds from the meeting's start. */
export interface TranscriptGap {
  /** Who was not heard. */
  side: MeetingSource | "all";
  start: number;
  /** Null while it lasts. */
  end: number | null;
}

/** In less nobody says a word. */
const SHORTEST_GAP_S = 1;
/** One failure ends both connections, and each comes back in its own time. */
const SAME_FAILURE_S = 3;

const isNear = (a: number | null, b: number | null) =>
  a === b || (a !== null && b !== null && Math.abs(a - b) <= SAME_FAILURE_S);

/** A device and a connection may be gone at the same time. */
function joinOverlapping(gaps: readonly MeetingTranscriptGap[]): MeetingTranscriptGap[] {
  const joined: MeetingTranscriptGap[] = [];
  for (const gap of gaps.toSorted((a, b) => a.startedAtMs - b.startedAtMs)) {
    const last = joined.findLast(({ source }) => source === gap.source);
    const lastEndMs = last?.endedAtMs ?? Infinity;
    if (!last || gap.startedAtMs > lastEndMs) joined.push({ ...gap });
    else if (gap.endedAtMs === null) last.endedAtMs = null;
    else if (gap.endedAtMs > lastEndMs) last.endedAtMs = gap.endedAtMs;
  }
  return joined;
}

export function readTranscriptGaps(
  gaps: readonly MeetingTranscriptGap[],
  startedAtMs: number,
  captureMode: MeetingCaptureMode,
): TranscriptGap[] {
  const read: TranscriptGap[] = [];
  const secondsOf = (timeMs: number) => Math.max(0, (timeMs - startedAtMs) / 1000);
  for (const gap of joinOverlapping(gaps)) {
    const side = captureMode === "microphone" ? "all" : gap.source;
    const start = secondsOf(gap.startedAtMs);
    const end = gap.endedAtMs === null ? null : secondsOf(gap.endedAtMs);
    if (end !== null && end - start < SHORTEST_GAP_S) continue;
    const twin = read.findLast(
      (other) =>
        other.side !== side &&
        other.side !== "all" &&
        isNear(other.start, start) &&
        isNear(other.end, end),
    );
    if (twin) {
      twin.side = "all";
      // What one of them was still heard to say stands above it.
      twin.start = start;
      twin.end = end === null || twin.end === null ? null : Math.max(twin.end, end);
    } else {
      read.push({ side, start, end });
    }
  }
  return read;
}

/** Of a stored meeting. What still lasted at its end lasted until then. */
export function readStoredGaps(
  diagnostics: unknown,
  startedAt: string,
  endedAt: string,
): TranscriptGap[] {
  const { soniox, transcriptGaps, audio } = fieldsOf(diagnostics);
  const gaps: MeetingTranscriptGap[] = [transcriptGaps, fieldsOf(soniox).transcriptGaps]
    .flatMap((stored): unknown[] => (Array.isArray(stored) ? stored : []))
    .map(fieldsOf)
    .filter(({ startedAtMs }) => isFiniteNumber(startedAtMs))
    .map(({ source, startedAtMs, endedAtMs }) => ({
      source: source === "mic" ? "mic" : "system",
      startedAtMs: Number(startedAtMs),
      endedAtMs: isFiniteNumber(endedAtMs) ? endedAtMs : Date.parse(endedAt),
    }));
  const captureMode = fieldsOf(audio).captureMode === "microphone" ? "microphone" : "both";
  return readTranscriptGaps(gaps, Date.parse(startedAt), captureMode);
}

const WHO = {
  all: ["Not heard", "Not heard"],
  mic: ["You were not heard", "You are not heard"],
  system: ["The others were not heard", "The others are not heard"],
} as const;

/** "Not heard for 0:42" */
export function describeTranscriptGap({ side, start, end }: TranscriptGap): string {
  const [past, present] = WHO[side];
  if (end === null) return `${present} at the moment`;
  const seconds = Math.round(end - start);
  return `${past} for ${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}
