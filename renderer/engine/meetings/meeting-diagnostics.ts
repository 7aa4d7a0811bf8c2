import type {
  CloudMeetingStop,
  MeetingTranscriptGap,
} from "../../../src/shared/meetings/cloud-meeting.ts";
import type { MeetingCaptureMode } from "../../../src/shared/settings/app-config.ts";
import type { MeetingCaptureInspection } from "./capture-inspection.ts";
import type { MeetingAudioDiagnostics } from "./meeting-audio-worklet.ts";
import type { MeetingDspPreset } from "./microphone-presets.ts";

/** Nothing counts these yet. Whoever reads stored meetings expects them. */
const NOT_COUNTED = {
  chunkTiming: {
    batchCount: 0,
    micBlobCount: 0,
    systemBlobCount: 0,
    maxAbsStreamEndSkewMs: 0,
    maxMixMs: 0,
    lastBatch: null,
  },
  localTiming: {
    batchCount: 0,
    maxPreprocessMs: 0,
    maxDecodeMs: 0,
    maxTotalMs: 0,
    maxWorkerTotalMs: 0,
    last: null,
  },
  chunksWithDiagnostics: 0,
  evaluatedMicCount: 0,
  keptMicCount: 0,
  suppressedMicCount: 0,
  suppressedOutputCount: 0,
  systemUtteranceCount: 0,
  suppressionReasons: {},
  overlapMatches: [],
};

/** Kept with drafts and saved meetings; the history shows it. */
export type MeetingDiagnostics = typeof NOT_COUNTED & {
  policy: "remote_first";
  /** Of the newest frame. */
  audio: MeetingAudioDiagnostics;
  captureSession: (MeetingCaptureInspection & { requestedMicDspPreset: MeetingDspPreset }) | null;
  /** Of devices, and of a recogniser on this computer. */
  transcriptGaps: MeetingTranscriptGap[];
  /** Of the connections. */
  soniox?: Partial<CloudMeetingStop["diagnostics"]>;
  debugAudioPath?: string;
};

export function createEmptyMeetingDiagnostics(captureMode: MeetingCaptureMode): MeetingDiagnostics {
  return {
    policy: "remote_first",
    audio: {
      captureMode,
      aecState: captureMode === "both" ? "calibrating" : "inactive",
      estimatedDelayMs: null,
      referenceCorrelation: null,
      doubleTalkFrames: 0,
      fallbackFrames: 0,
      clippedSamples: 0,
    },
    captureSession: null,
    transcriptGaps: [],
    ...NOT_COUNTED,
  };
}
