import type { HistoryMode, HistoryStatus } from "./history-entry-payload.ts";

// What the history and meeting channels carry. Everything here is a plain record without undefined
// fields: a value that is not there is null.

export interface HistoryListParams {
  limit?: number;
  offset?: number;
}

/** A stored request without its audio and screenshot bytes. */
export interface HistoryListItem {
  id: number;
  requestId: string;
  mode: HistoryMode;
  status: HistoryStatus;
  startedAt: string;
  durationMs: number;
  /** Rows that came over a channel hold 0 where the length is not known. */
  audioDurationMs: number | null;
  /** JSON text of the target window's processName, title and pid, and of the executionMode. */
  windowInfoJson: string | null;
  finalText: string | null;
  originalText: string | null;
  errorMessage: string | null;
  warningMessage: string | null;
  audioMimeType: string | null;
  audioSizeBytes: number | null;
  hasAudio: boolean;
  screenshotMimeType: string | null;
  screenshotSizeBytes: number | null;
  hasScreenshot: boolean;
}

export interface HistoryEntryDetail extends HistoryListItem {
  audioBytes: Uint8Array<ArrayBuffer> | null;
  screenshotBytes: Uint8Array<ArrayBuffer> | null;
}

export interface HistoryPage<Item> {
  items: Item[];
  /** All stored rows, not only this page's. */
  total: number;
}

export type MeetingExecutionMode = "cloud" | "local";
type MeetingCaptureMode = "both" | "microphone";
export type MeetingDraftStatus = "recording" | "finalizing" | "recoverable" | "failed";

export interface MeetingWord {
  text: string;
  /** Seconds from the meeting's start, like every start and end here. */
  start: number;
  end: number;
  speaker?: string;
  confidence?: number | null;
  language?: string | null;
}

/** One speaker's stretch of transcript. Source, confidence and language come from the cloud only. */
export interface MeetingUtterance {
  id: string;
  speaker: string;
  start: number;
  end: number;
  text: string;
  words: MeetingWord[];
  isFinal: boolean;
  source?: "mic" | "system";
  confidence?: number | null;
  language?: string | null;
}

export type SpeakerNames = Record<string, string>;
type MeetingDiagnosticsRecord = Record<string, unknown>;

/** The checkpoint of a running meeting, as it is read back after a crash. */
export interface MeetingDraft {
  requestId: string;
  executionMode: MeetingExecutionMode;
  captureMode: MeetingCaptureMode;
  startedAt: string;
  updatedAt: string;
  durationMs: number;
  utterances: MeetingUtterance[];
  speakerNames: SpeakerNames;
  diagnostics: MeetingDiagnosticsRecord | null;
  status: MeetingDraftStatus;
  errorMessage: string;
}

/** A checkpoint on its way into the store. */
export interface MeetingDraftPayload extends Partial<MeetingDraft> {
  requestId: string;
  checkpointSequence?: number;
}

/** A checkpoint that brings only what is new in the transcript. */
export interface MeetingDraftExtension extends MeetingDraftPayload {
  /** So many of the stored utterances stay; these follow them. */
  keptCount: number;
  utterances: MeetingUtterance[];
}

export interface MeetingFinalizePayload {
  requestId: string;
  startedAt?: string;
  completedAt?: string;
  durationMs?: number | null;
  executionMode?: MeetingExecutionMode;
  utterances?: MeetingUtterance[] | null;
  finalText?: string | null;
  speakerNames?: SpeakerNames | null;
  identifySpeakers?: boolean;
  speakerCount?: number | null;
  diagnostics?: MeetingDiagnosticsRecord | null;
  modelUsed?: string | null;
  errorMessage?: string | null;
}

interface MeetingAudio {
  mimeType?: string | null;
  bytes?: Uint8Array | null;
}

/** A meeting that is saved directly, without a draft. */
export interface MeetingEntryPayload {
  requestId?: string | null;
  executionMode?: MeetingExecutionMode;
  startedAt?: string;
  completedAt?: string;
  durationMs?: number | null;
  finalText?: string | null;
  utterances?: MeetingUtterance[] | null;
  speakerNames?: SpeakerNames | null;
  speakerCount?: number | null;
  micAudio?: MeetingAudio | null;
  systemAudio?: MeetingAudio | null;
  modelUsed?: string | null;
  diagnostics?: MeetingDiagnosticsRecord | null;
  errorMessage?: string | null;
  createdAt?: string;
}

interface StoredMeeting {
  id: number;
  requestId: string;
  startedAt: string;
  completedAt: string;
  durationMs: number;
  finalText: string | null;
  speakerCount: number | null;
  micAudioMimeType: string | null;
  modelUsed: string | null;
  executionMode: MeetingExecutionMode;
  errorMessage: string | null;
  createdAt: string;
}

export interface MeetingListItem extends StoredMeeting {
  hasMicAudio: boolean;
  hasSystemAudio: boolean;
}

export interface MeetingDetail extends StoredMeeting {
  utterancesJson: string | null;
  speakerNamesJson: string | null;
  diagnosticsJson: string | null;
  micAudioBytes: Uint8Array<ArrayBuffer> | null;
}

export interface HistoryPruneResult {
  requests: number;
  meetings: number;
  drafts: number;
}

interface Failure {
  success: false;
  error: string;
}

export type HistorySaveResult =
  | { success: true; id: number }
  /** Forbidden is what an account says that has no right to a history. */
  | (Failure & { isForbidden?: true });
export type HistoryUpdateResult =
  { success: true; updated: number } | (Failure & { updated: number });
export type HistoryDeleteResult =
  { success: true; deleted: number } | (Failure & { deleted: number });
export type HistoryListResult = HistoryPage<HistoryListItem> & { error?: string };
export type HistoryGetResult = { item: HistoryEntryDetail | null; error?: string };

export type MeetingListResult = HistoryPage<MeetingListItem> & { error?: string };
export type MeetingGetResult = { item: MeetingDetail | null; error?: string };
export type MeetingDraftSaveResult = { success: true; draft: MeetingDraft } | Failure;
export type MeetingDraftLatestResult =
  { success: true; draft: MeetingDraft | null } | (Failure & { draft: null });
export type MeetingFinalizeResult = { success: true; meeting: MeetingDetail | null } | Failure;
export type MeetingDraftDiscardResult = { success: true; discarded: number } | Failure;

export const ACTIVITY_KINDS = ["requests", "meetings"] as const;
export type ActivityKind = (typeof ACTIVITY_KINDS)[number];
type ActivityOperation = "list" | "get" | "delete" | "clear";

export interface ActivityRequest extends HistoryListParams {
  kind: ActivityKind;
  operation: ActivityOperation;
  id?: number;
}

/** A refused request answers {kind, items: [], total: 0, error}, whatever the operation was. */
export type ActivityResult =
  | { kind: "requests"; items: HistoryListItem[]; total: number }
  | { kind: "meetings"; items: MeetingListItem[]; total: number; draft: MeetingDraft | null }
  | { kind: "requests"; item: HistoryEntryDetail | null }
  | { kind: "meetings"; item: MeetingDetail | null }
  | { kind: ActivityKind; success: true; deleted: number }
  | { kind: ActivityKind; items: []; total: 0; error: string }
  | Failure;
