import type { VoiceSessionTask } from "../engine/voice-types.ts";
import { type FieldTest, isText, isWhole, orNull } from "../field-tests.ts";
import { readNumber } from "../read-number.ts";
import { isByteBlock, isRecord } from "../value-kinds.ts";

const HISTORY_MODES = ["transcription", "dictation", "copilot", "copilot-chat"] as const;
const HISTORY_STATUSES = ["success", "warning", "error"] as const;
const MAX_PROCESS_NAME_CHARS = 120;
const MAX_WINDOW_TITLE_CHARS = 200;

/** Why a text is in the history only. Its user hears of it at the next start. */
export const CLOSED_MESSAGE = "Tovrin was closed before this was written.";

export type HistoryMode = (typeof HISTORY_MODES)[number];
export type HistoryStatus = (typeof HISTORY_STATUSES)[number];

interface HistoryWindowInfo {
  processName: string;
  title: string;
  pid: number | null;
}

export interface BinaryAttachment {
  mimeType: string;
  bytes: Uint8Array<ArrayBuffer>;
}

/** One finished voice request as the history database takes it. */
export interface HistoryEntryPayload {
  requestId: string | null;
  mode: HistoryMode;
  status: HistoryStatus;
  startedAt: string;
  durationMs: number;
  audioDurationMs: number | null;
  executionMode: "local" | "cloud" | "";
  finalText: string;
  originalText: string;
  errorMessage: string;
  warningMessage: string;
  windowInfo: HistoryWindowInfo | null;
  audio: BinaryAttachment | null;
  screenshot: BinaryAttachment | null;
}

/** Whatever a caller knows of a request; every field is read leniently. */
export type HistoryEntryInput = {
  [field in keyof HistoryEntryPayload | "completedAt" | "screenshotDataUrl"]?: unknown;
};

function oneOf<T extends string>(allowed: readonly T[], value: unknown): T | null {
  return allowed.find((item) => item === value) ?? null;
}

function normalizeText(value: unknown): string {
  return value === null || value === undefined ? "" : String(value);
}

function normalizeOptionalText(value: unknown): string | null {
  return normalizeText(value).trim() || null;
}

function normalizeIsoTimestamp(value: unknown, fallback: string): string {
  const date = new Date(value instanceof Date ? value : normalizeText(value).trim());
  return Number.isNaN(date.getTime()) ? fallback : date.toISOString();
}

/** SQLite keeps larger numbers too, but reading one back throws, and takes its whole page along. */
function normalizeNonNegativeInteger(value: unknown): number | null {
  const number = readNumber(value);
  const isUsable = Number.isFinite(number) && number >= 0;
  return isUsable ? Math.min(Math.floor(number), Number.MAX_SAFE_INTEGER) : null;
}

function normalizeMode(value: unknown): HistoryMode {
  return oneOf(HISTORY_MODES, value) ?? "transcription";
}

export const getHistoryMode = (task: VoiceSessionTask): HistoryMode =>
  task === "copilotChat" ? "copilot-chat" : task;

function normalizeStatus(value: unknown, fallback: HistoryStatus): HistoryStatus {
  return oneOf(HISTORY_STATUSES, value) ?? fallback;
}

export function normalizeDictationWindowInfo(value: unknown): HistoryWindowInfo | null {
  if (!isRecord(value)) return null;
  const processName = normalizeText(value.processName).trim().slice(0, MAX_PROCESS_NAME_CHARS);
  const title = normalizeText(value.title).trim().slice(0, MAX_WINDOW_TITLE_CHARS);
  const pid = normalizeNonNegativeInteger(value.pid) || null;
  return processName || title || pid ? { processName, title, pid } : null;
}

function normalizeBytes(value: unknown): Uint8Array<ArrayBuffer> | null {
  if (value instanceof Uint8Array) return value as Uint8Array<ArrayBuffer>;
  if (isByteBlock(value)) return new Uint8Array(value as ArrayBuffer);
  if (Array.isArray(value)) return Uint8Array.from(value, readNumber);
  if (isRecord(value) && value.type === "Buffer" && Array.isArray(value.data)) {
    return Uint8Array.from(value.data, readNumber);
  }
  return null;
}

function normalizeBinaryAttachment(
  attachment: unknown,
  defaultMimeType: string,
): BinaryAttachment | null {
  if (!isRecord(attachment)) return null;
  const bytes = normalizeBytes(attachment.bytes);
  if (!bytes?.length) return null;
  return { mimeType: normalizeOptionalText(attachment.mimeType) ?? defaultMimeType, bytes };
}

function decodeBase64ToBytes(text: string): Uint8Array<ArrayBuffer> | null {
  try {
    const binary = atob(text);
    const bytes = new Uint8Array(binary.length);
    for (let i = 0; i < binary.length; i += 1) bytes[i] = binary.charCodeAt(i);
    return bytes;
  } catch {
    return null;
  }
}

function parseDataUrlToBinary(dataUrl: unknown): BinaryAttachment | null {
  const match = /^data:([^;]+);base64,(.+)$/.exec(normalizeText(dataUrl));
  if (!match?.[1] || !match[2]) return null;
  const bytes = decodeBase64ToBytes(match[2]);
  if (!bytes?.length) return null;
  return { mimeType: match[1].trim() || "application/octet-stream", bytes };
}

const isLength = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 0;
const isAttachment = isWhole({ mimeType: isText, bytes: ArrayBuffer.isView });

const FIELDS: Record<keyof HistoryEntryPayload, FieldTest> = {
  requestId: orNull(isText),
  mode: (mode) => oneOf(HISTORY_MODES, mode) !== null,
  status: (status) => oneOf(HISTORY_STATUSES, status) !== null,
  startedAt: (time) => isText(time) && !Number.isNaN(Date.parse(String(time))),
  durationMs: isLength,
  audioDurationMs: orNull(isLength),
  executionMode: (mode) => oneOf(["local", "cloud", ""], mode) !== null,
  finalText: isText,
  originalText: isText,
  errorMessage: isText,
  warningMessage: isText,
  windowInfo: orNull(isRecord),
  audio: orNull(isAttachment),
  screenshot: orNull(isAttachment),
};

/** Asked by the channels for every entry that crosses them; whoever gets one can trust its type. */
export const isHistoryEntryPayload = isWhole(FIELDS);

/** The one way to make an entry. */
export function buildHistoryEntryPayload(input: HistoryEntryInput = {}): HistoryEntryPayload {
  const startedAt = normalizeIsoTimestamp(input.startedAt, new Date().toISOString());
  const completedAt = normalizeIsoTimestamp(input.completedAt, startedAt);
  const elapsedMs = Math.max(0, Date.parse(completedAt) - Date.parse(startedAt));
  return {
    requestId: normalizeOptionalText(input.requestId),
    mode: normalizeMode(input.mode),
    status: normalizeStatus(
      input.status,
      normalizeOptionalText(input.errorMessage) ? "error" : "success",
    ),
    startedAt,
    durationMs: normalizeNonNegativeInteger(input.durationMs) ?? elapsedMs,
    audioDurationMs: normalizeNonNegativeInteger(input.audioDurationMs),
    executionMode: oneOf(["local", "cloud"], input.executionMode) ?? "",
    finalText: normalizeText(input.finalText),
    originalText: normalizeText(input.originalText),
    errorMessage: normalizeText(input.errorMessage),
    warningMessage: normalizeText(input.warningMessage),
    windowInfo: normalizeDictationWindowInfo(input.windowInfo),
    audio: normalizeBinaryAttachment(input.audio, "audio/webm"),
    screenshot:
      normalizeBinaryAttachment(input.screenshot, "image/png") ??
      parseDataUrlToBinary(input.screenshotDataUrl),
  };
}
