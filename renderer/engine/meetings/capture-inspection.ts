import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { isFiniteNumber, isRecord } from "../../../src/shared/value-kinds.ts";

// What was asked of the platform and what it gave, kept with the meeting so that a bad recording can
// be explained later.

const MAX_DEPTH = 4;
const MAX_LIST_LENGTH = 50;

interface TrackInspection {
  id: string;
  kind: string;
  label: string;
  enabled: boolean;
  muted: boolean;
  readyState: string;
  requestedConstraints: unknown;
  constraints: unknown;
  settings: unknown;
  capabilities: unknown;
}

interface StreamInspection {
  streamKey: "mic" | "system";
  available: boolean;
  audioTrackCount: number;
  requestedConstraints: unknown;
  tracks: TrackInspection[];
}

export interface MeetingCaptureInspection {
  collectedAtMs: number;
  supportedConstraints: unknown;
  streams: { mic: StreamInspection; system: StreamInspection };
}

const isMissing = (value: unknown) =>
  value === undefined || (typeof value === "number" && !Number.isFinite(value));

/** Plain values only. One that no channel lets pass would cost the whole draft, so it is left out. */
function copyPlain(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH || value === null || isMissing(value)) return null;
  if (["string", "number", "boolean"].includes(typeof value)) return value;
  if (Array.isArray(value)) {
    return value.slice(0, MAX_LIST_LENGTH).map((item) => copyPlain(item, depth + 1));
  }
  if (!isRecord(value)) return String(value);
  const fields = Object.entries(value).filter(([, field]) => !isMissing(field));
  return Object.fromEntries(fields.map(([key, field]) => [key, copyPlain(field, depth + 1)]));
}

function read(reading: () => unknown): unknown {
  try {
    return copyPlain(reading());
  } catch (error) {
    return { error: errorMessage(error) };
  }
}

function inspectTrack(track: MediaStreamTrack, request: unknown): TrackInspection {
  return {
    id: track.id,
    kind: track.kind,
    label: track.label,
    enabled: track.enabled,
    muted: track.muted,
    readyState: track.readyState,
    requestedConstraints: copyPlain(
      isRecord(request) && "audio" in request ? request.audio : request,
    ),
    constraints: read(() => track.getConstraints()),
    settings: read(() => track.getSettings()),
    capabilities: read(() => track.getCapabilities?.()),
  };
}

function inspectStream(
  streamKey: "mic" | "system",
  stream: MediaStream | null,
  request: unknown,
): StreamInspection {
  const tracks = stream?.getAudioTracks() ?? [];
  return {
    streamKey,
    available: stream !== null,
    audioTrackCount: tracks.length,
    requestedConstraints: copyPlain(request),
    tracks: tracks.map((track) => inspectTrack(track, request)),
  };
}

export function inspectMeetingCaptureSession({
  micStream = null,
  systemStream = null,
  requestedMicConstraints = null,
  requestedSystemConstraints = null,
  collectedAtMs,
}: {
  micStream?: MediaStream | null;
  systemStream?: MediaStream | null;
  requestedMicConstraints?: unknown;
  requestedSystemConstraints?: unknown;
  collectedAtMs?: number;
}): MeetingCaptureInspection {
  return {
    collectedAtMs: isFiniteNumber(collectedAtMs) ? collectedAtMs : Date.now(),
    supportedConstraints: read(() => navigator.mediaDevices?.getSupportedConstraints?.()),
    streams: {
      mic: inspectStream("mic", micStream, requestedMicConstraints),
      system: inspectStream("system", systemStream, requestedSystemConstraints),
    },
  };
}
