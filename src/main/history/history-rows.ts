/*
 * Turns payloads into rows whose keys are the column names, ready to be bound to a statement.
 * Finished requests arrive already typed and are mostly copied across, whereas meetings and drafts
 * may hold anything in their fields, so each value runs through a normalizer that yields a usable
 * value, a default or null. A finalized meeting is first merged from its draft and the final
 * payload and then takes the same way as a directly saved one. The exported normalizers apply the
 * same leniency to row ids, paging numbers, texts and JSON.
 */
import { randomUUID } from "node:crypto";
import type { SQLInputValue } from "node:sqlite";
import type { HistoryEntryPayload } from "../../shared/history/history-entry-payload.ts";
import type {
  MeetingDraft,
  MeetingDraftPayload,
  MeetingEntryPayload,
  MeetingFinalizePayload,
} from "../../shared/history/history-records.ts";
import { isByteBlock, isRecord } from "../../shared/value-kinds.ts";

/** One row by column name, ready to bind. */
export type Row = Record<string, SQLInputValue>;

/** Records arrive over channels that check their size, not their fields. */
export type Lenient<Payload> = { [field in keyof Payload]?: unknown };

const DEFAULT_LIMIT = 100;
const MAX_LIMIT = 500;
/**
 * Repeats the CHECK on meeting_drafts.status in the schema; a status added in one place has to be
 * added in the other.
 */
const DRAFT_STATUSES: readonly unknown[] = ["recording", "finalizing", "recoverable", "failed"];

/**
 * Relies on the payload being normalized already. Sizes are stored beside the blobs so that a list
 * can show them without reading the media, and the execution mode, which has no column here,
 * travels inside the window JSON.
 */
export function buildRequestEntryRow(entry: HistoryEntryPayload): Row {
  const { audio, executionMode, screenshot, windowInfo } = entry;
  return {
    request_id: entry.requestId ?? randomUUID(),
    mode: entry.mode,
    status: entry.status,
    started_at: entry.startedAt,
    duration_ms: entry.durationMs,
    audio_duration_ms: entry.audioDurationMs,
    audio_mime_type: audio?.mimeType ?? null,
    audio_size_bytes: audio?.bytes.byteLength ?? null,
    screenshot_mime_type: screenshot?.mimeType ?? null,
    screenshot_size_bytes: screenshot?.bytes.byteLength ?? null,
    window_info_json: JSON.stringify({ ...windowInfo, executionMode }),
    error_message: entry.errorMessage,
    warning_message: entry.warningMessage,
    final_text: entry.finalText,
    original_text: entry.originalText,
    audio_blob: audio?.bytes ?? null,
    screenshot_blob: screenshot?.bytes ?? null,
  };
}

/**
 * An unusable time becomes now, one value for the whole row, so that start, completion and
 * creation agree. A request id that is blank after trimming is replaced by a random one, which
 * means that saving such a payload twice gives two rows.
 */
export function buildMeetingRow(payload: Lenient<MeetingEntryPayload>): Row {
  const now = new Date().toISOString();
  const micAudio = readAttachment(payload.micAudio);
  const systemAudio = readAttachment(payload.systemAudio);
  return {
    request_id: normalizeText(payload.requestId)?.trim() || randomUUID(),
    execution_mode: normalizeMeetingExecutionMode(payload.executionMode),
    started_at: normalizeIsoTimestamp(payload.startedAt, now),
    completed_at: normalizeIsoTimestamp(payload.completedAt, now),
    duration_ms: normalizeInteger(payload.durationMs) ?? 0,
    speaker_count: normalizeInteger(payload.speakerCount),
    model_used: normalizeText(payload.modelUsed) ?? "",
    error_message: normalizeText(payload.errorMessage),
    created_at: normalizeIsoTimestamp(payload.createdAt, now),
    mic_audio_mime_type: micAudio.mimeType,
    system_audio_mime_type: systemAudio.mimeType,
    final_text: normalizeText(payload.finalText),
    utterances_json: normalizeJson(payload.utterances),
    speaker_names_json: normalizeJson(payload.speakerNames),
    diagnostics_json: normalizeJson(payload.diagnostics),
    mic_audio_blob: micAudio.bytes,
    system_audio_blob: systemAudio.bytes,
  };
}

/** The draft knows when and where the meeting ran; the rest is the finished meeting's own, if it has it. */
export function buildFinalizedMeetingRow(
  draft: MeetingDraft,
  payload: Lenient<MeetingFinalizePayload>,
): Row {
  // Mode and start are taken from the draft even if the payload names others. Since ?? passes over
  // null and undefined alone, an empty speakerNames object replaces the draft's names, while
  // utterances of null keep the draft's.
  return buildMeetingRow({
    requestId: draft.requestId,
    executionMode: draft.executionMode,
    startedAt: draft.startedAt,
    completedAt: payload.completedAt ?? draft.updatedAt,
    durationMs: normalizeDuration(payload.durationMs ?? draft.durationMs),
    finalText: payload.finalText,
    utterances: payload.utterances ?? draft.utterances,
    speakerNames: payload.speakerNames ?? draft.speakerNames,
    speakerCount: payload.speakerCount,
    modelUsed: payload.modelUsed,
    diagnostics: payload.diagnostics ?? draft.diagnostics,
    errorMessage: payload.errorMessage,
  });
}

export function buildMeetingDraftRow(payload: Lenient<MeetingDraftPayload>): Row {
  const requestId = normalizeText(payload.requestId)?.trim();
  // A draft is found again by this id, so a random one would be of no use to the caller.
  if (!requestId) throw new Error("Meeting draft request id is required.");
  const now = new Date().toISOString();
  return {
    request_id: requestId,
    execution_mode: normalizeMeetingExecutionMode(payload.executionMode),
    capture_mode: payload.captureMode === "microphone" ? "microphone" : "both",
    started_at: normalizeIsoTimestamp(payload.startedAt, now),
    updated_at: normalizeIsoTimestamp(payload.updatedAt, now),
    duration_ms: normalizeDuration(payload.durationMs),
    utterances_json: normalizeJson(payload.utterances),
    speaker_names_json: normalizeJson(payload.speakerNames),
    diagnostics_json: normalizeJson(payload.diagnostics),
    status: DRAFT_STATUSES.includes(payload.status) ? String(payload.status) : "recording",
    error_message: normalizeText(payload.errorMessage),
  };
}

/** Null for anything that cannot be a row. */
export function normalizeRowId(id: unknown): number | null {
  // Number() also admits numeric strings, and fractions are floored: 5.7 addresses row 5, while
  // 0.7, -1 and "x" give null.
  const rowId = normalizeInteger(Number(id));
  return rowId !== null && rowId > 0 ? rowId : null;
}

/**
 * Examples: 1000 gives 500, 1.9 gives 1, and -1, NaN or the string "50" give 100.
 */
export function clampLimit(limit: unknown): number {
  const rows = normalizeInteger(limit);
  return rows === null || Number(limit) <= 0 ? DEFAULT_LIMIT : Math.min(rows, MAX_LIMIT);
}

export function normalizeOffset(offset: unknown): number {
  return Math.max(0, normalizeInteger(offset) ?? 0);
}

export function normalizeText(value: unknown): string | null {
  return value === null || value === undefined ? null : String(value);
}

export function normalizeJson(value: unknown): string | null {
  // A string is taken for JSON that is already written; encoding it again would wrap it in quotes.
  if (typeof value === "string") return value;
  try {
    // JSON.stringify returns undefined for undefined or a function, and throws on a cycle or a
    // BigInt. Either way the column becomes null and the rest of the row can still be saved.
    return value === null ? null : (JSON.stringify(value) ?? null);
  } catch {
    return null;
  }
}

/** SQLite keeps larger numbers too, but reading one back throws, and takes its whole page along. */
function normalizeInteger(value: unknown): number | null {
  if (typeof value !== "number" || !Number.isFinite(value)) return null;
  const { MAX_SAFE_INTEGER } = Number;
  // Rounds down, also below zero, so -1.5 becomes -2; callers that need no negatives clamp
  // afterwards.
  return Math.min(MAX_SAFE_INTEGER, Math.max(-MAX_SAFE_INTEGER, Math.floor(value)));
}

function normalizeDuration(value: unknown): number {
  return Math.max(0, normalizeInteger(value) ?? 0);
}

function normalizeIsoTimestamp(value: unknown, fallback: string): string {
  const timeMs = typeof value === "string" ? Date.parse(value) : Number.NaN;
  // Writing the time anew brings offsets to UTC and one fixed width, so that comparing the texts
  // in SQL compares the times.
  return Number.isNaN(timeMs) ? fallback : new Date(timeMs).toISOString();
}

function normalizeMeetingExecutionMode(value: unknown): string {
  // The column's CHECK admits just these two, so anything unknown has to become one of them.
  return value === "local" ? "local" : "cloud";
}

function readAttachment(value: unknown): { mimeType: string | null; bytes: Uint8Array | null } {
  if (!isRecord(value)) return { mimeType: null, bytes: null };
  return { mimeType: normalizeText(value.mimeType), bytes: normalizeBytes(value.bytes) };
}

function normalizeBytes(value: unknown): Uint8Array | null {
  if (value instanceof Uint8Array) return value;
  if (isByteBlock(value)) return new Uint8Array(value);
  // A plain array of numbers is accepted as well; Uint8Array.from keeps the low eight bits, so 257
  // is stored as 1.
  return Array.isArray(value) ? Uint8Array.from(value) : null;
}
