import { expect, test } from "vitest";
import { isMeetingEntryRequest } from "../../../src/shared/ipc/validators.ts";
import { inspectMeetingCaptureSession } from "./capture-inspection.ts";

const nested = (levels: number): object => (levels > 0 ? { inner: nested(levels - 1) } : {});

const track = {
  id: "1",
  kind: "audio",
  label: "Desk",
  enabled: true,
  muted: false,
  readyState: "live",
  getConstraints: () => ({ deviceId: undefined, latency: Number.POSITIVE_INFINITY, on: true }),
  getSettings: () => {
    throw new Error("The device is gone.");
  },
  getCapabilities: () => ({ ...nested(8), rates: Array(80).fill(16000) }),
};

test("what the platform says is kept as plain values that a draft may carry", () => {
  const captureSession = inspectMeetingCaptureSession({
    micStream: { getAudioTracks: () => [track] } as unknown as MediaStream,
    requestedMicConstraints: { audio: { noiseSuppression: true } },
    collectedAtMs: 5,
  });
  expect(captureSession.streams.system).toEqual({
    streamKey: "system",
    available: false,
    audioTrackCount: 0,
    requestedConstraints: null,
    tracks: [],
  });
  expect(captureSession.streams.mic.tracks).toEqual([
    expect.objectContaining({
      requestedConstraints: { noiseSuppression: true },
      constraints: { on: true },
      settings: { error: "The device is gone." },
      capabilities: {
        inner: { inner: { inner: { inner: { inner: null } } } },
        rates: Array(50).fill(16000),
      },
    }),
  ]);
  expect(isMeetingEntryRequest([{ diagnostics: { captureSession } }])).toBe(true);
});
