/*
 * Describes what a cloud meeting exchanges, from the start request through audio and live events
 * to the result of the stop, along with its speaker names, settings and debug audio. It holds
 * types only and adds nothing at run time.
 */
import type { MeetingUtterance } from "../history/history-records.ts";
import type {
  MeetingCaptureMode,
  MeetingSettings,
  ProcessingRoute,
} from "../settings/app-config.ts";
import type { MeetingTranscriptChange } from "./transcript-change.ts";
import type { MeetingSource, MeetingTranscriptGap } from "./transcript-gaps.ts";

export type { MeetingSource, MeetingTranscriptGap };

export type CloudMeetingStartRequest = { captureMode: MeetingCaptureMode; traceId?: string };
export type CloudMeetingStart = { executionId: string; allowedSeconds: number };

/** At least one side; 16000 Hz mono PCM. */
export type CloudMeetingAudio = {
  mic?: Uint8Array<ArrayBuffer>;
  system?: Uint8Array<ArrayBuffer>;
};

/**
 * Null in `billedSeconds` is an answer of its own, not zero.
 */
export type CloudMeetingStop = {
  utterances: MeetingUtterance[];
  diagnostics: { transcriptGaps: MeetingTranscriptGap[]; billedSeconds: number | null };
};

/**
 * Narrow by `type` first. The `keptCount` of a snapshot refers to the utterances sent before it,
 * so snapshots must be applied in order and none left out.
 */
export type CloudMeetingRealtimeEvent =
  | ({
      type: "snapshot";
      executionId: string;
      diagnostics: { transcriptGaps: MeetingTranscriptGap[] };
    } & MeetingTranscriptChange)
  /** Nothing more will be written down, though the meeting goes on. */
  | { type: "error"; error: string };

export type SpeakerNamesRequest = { transcriptText: string; requestId?: string };
/**
 * `speakerNames` is there in both cases; `error` can be read only once `success` is known to be
 * false.
 */
export type SpeakerNamesResult =
  | { success: true; speakerNames: Record<string, string> }
  | { success: false; speakerNames: Record<string, string>; error: string };

export type MeetingSettingsForm = { mode: ProcessingRoute; localModel: string };
export type SavedMeetingSettings = {
  meeting: MeetingSettings;
  routing: { transcription: { mode: ProcessingRoute }; meeting: { mode: ProcessingRoute } };
};

export type MeetingDebugAudio = { wavBuffer: Uint8Array<ArrayBuffer>; startedAtMs: number };
