import type { MeetingSource } from "../meetings/cloud-meeting.ts";
import type { MeetingCaptureMode } from "../settings/app-config.ts";

// A cloud meeting is admitted by the service and transcribed by an outside speech service, over one
// socket for each side.

export type MeetingAdmissionRequest = {
  requestId?: string;
  captureMode: MeetingCaptureMode;
  appVersion?: string;
};

/** Opens one socket. The configuration is the speech service's own: it goes out first, as it is. */
export type MeetingStreamGrant = {
  source: MeetingSource;
  apiKey: string;
  config: unknown;
};

export type MeetingAdmission = {
  schemaVersion: 2;
  executionId: string;
  meetingSessionToken: string;
  allowedSeconds?: number;
  heartbeatIntervalSeconds?: number;
  websocketUrl: string;
  streams?: MeetingStreamGrant[];
};

type Nothing = Record<string, never>;

/** What a running meeting asks of the service, under the token of its admission. */
export type MeetingActions = {
  heartbeat: { request: Nothing; answer: unknown };
  /** For a socket in place of a lost one. */
  key: {
    request: { source: MeetingSource; captureMode: MeetingCaptureMode };
    answer: MeetingStreamGrant & { websocketUrl: string };
  };
  finish: { request: { durationSeconds: number }; answer: { billedSeconds?: number } };
  cancel: { request: Nothing; answer: unknown };
};

export type MeetingAction = keyof MeetingActions;

export type SpeakerNamesAnswer = { schemaVersion: 2; speakerNames: Record<string, string> };

/** Times count from the start of the socket's sound. */
export type MeetingSpeechToken = {
  text: string;
  start_ms?: number;
  end_ms?: number;
  confidence?: number;
  language?: string;
  /** The speech service's own mark of who speaks. */
  speaker?: string;
  is_final?: boolean;
};

export type MeetingSpeechMessage = {
  tokens?: MeetingSpeechToken[];
  /** Nothing more will come over this socket. */
  finished?: boolean;
  error_code?: string | number;
  error_message?: string;
};
