import type { MeetingUtterance } from "../history/history-records.ts";
import type {
  MeetingCaptureMode,
  MeetingSettings,
  ProcessingRoute,
} from "../settings/app-config.ts";
import type { MeetingTranscriptChange } from "./transcript-change.ts";

export type MeetingSource = "mic" | "system";

export type CloudMeetingStartRequest = { captureMode: MeetingCaptureMode; traceId?: string };
export type CloudMeetingStart = { executionId: string; allowedSeconds: number };

/** At least one side; 16000 Hz mono PCM. */
export type CloudMeetingAudio = {
  mic?: Uint8Array<ArrayBuffer>;
  system?: Uint8Array<ArrayBuffer>;
};

/** A stretch of one side's transcript that was lost with its connection. */
export type MeetingTranscriptGap = {
  source: MeetingSource;
  startedAtMs: number;
  endedAtMs: number;
};

export type CloudMeetingStop = {
  utterances: MeetingUtterance[];
  diagnostics: { transcriptGaps: MeetingTranscriptGap[]; billedSeconds: number | null };
};

export type CloudMeetingRealtimeEvent =
  | ({
      type: "snapshot";
      executionId: string;
      diagnostics: { transcriptGaps: MeetingTranscriptGap[] };
    } & MeetingTranscriptChange)
  | { type: "error"; error: string };

export type SpeakerNamesRequest = { transcriptText: string; requestId?: string };
export type SpeakerNamesResult =
  | { success: true; speakerNames: Record<string, string> }
  | { success: false; speakerNames: Record<string, string>; error: string };

export type MeetingSettingsForm = { mode: ProcessingRoute; localModel: string };
export type SavedMeetingSettings = {
  meeting: MeetingSettings;
  routing: { transcription: { mode: ProcessingRoute }; meeting: { mode: ProcessingRoute } };
};

export type MeetingDebugAudio = { wavBuffer: Uint8Array<ArrayBuffer>; startedAtMs: number };
