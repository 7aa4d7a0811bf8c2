import { beforeEach, expect, test, vi } from "vitest";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import type { AppConfig } from "../../../src/shared/settings/app-config.ts";
import { recordingLifecycle, state } from "../state/runtime-state.ts";
import {
  acquireQuickRecordingMediaStream,
  forgetDefaultMicrophone,
  prewarmQuickRecordingMicrophoneAfterWake,
  releaseIdleQuickRecordingMicrophone,
  releaseMicrophoneAfterRecording,
  teardownQuickRecordingMicrophone,
} from "./microphone.ts";

interface Request {
  deviceId: string;
  answer(): MediaStream;
  refuse(error: Error): void;
}

const requests: Request[] = [];
let abort = new AbortController();

function createStream(): MediaStream {
  const track = {
    readyState: "live",
    stop() {
      track.readyState = "ended";
    },
  };
  return { getTracks: () => [track], getAudioTracks: () => [track] } as unknown as MediaStream;
}

const isLive = (stream: MediaStream | null) => stream?.getAudioTracks()[0]?.readyState === "live";
const nextRequest = () => vi.waitUntil(() => requests.shift());

function useSettings(permissionMode: "continuous" | "per_recording", inputDeviceId = ""): void {
  state.config = { app: { microphone: { permissionMode, inputDeviceId } } } as AppConfig;
}

beforeEach(() => {
  requests.length = 0;
  teardownQuickRecordingMicrophone();
  useSettings("per_recording");
  const getUserMedia = ({ audio }: { audio: { deviceId?: { exact: string } } }) =>
    new Promise<MediaStream>((resolve, reject) => {
      requests.push({
        deviceId: audio.deviceId?.exact ?? "",
        answer() {
          const stream = createStream();
          resolve(stream);
          return stream;
        },
        refuse: reject,
      });
    });
  vi.stubGlobal("navigator", { mediaDevices: { getUserMedia } });
  return () => {
    vi.unstubAllGlobals();
    recordingLifecycle.release();
  };
});

async function acquire(stages: TraceDetail[] = []): Promise<MediaStream> {
  const acquired = acquireQuickRecordingMediaStream(stages);
  (await nextRequest()).answer();
  return acquired;
}

test("a kept default microphone goes when the system may have another, but not under a recording", async () => {
  useSettings("continuous");
  const idle = await acquire();
  forgetDefaultMicrophone();
  expect(isLive(idle)).toBe(false);

  recordingLifecycle.begin({ controller: new AbortController(), stopIntent: "process" });
  const recorded = await acquire();
  forgetDefaultMicrophone();
  expect(isLive(recorded)).toBe(true);
  recordingLifecycle.release();
  releaseMicrophoneAfterRecording();
  expect(isLive(recorded)).toBe(false);

  useSettings("continuous", "desk");
  const chosen = await acquire();
  forgetDefaultMicrophone();
  expect(isLive(chosen)).toBe(true);
});

test("a kept microphone serves the next recording, until another one is chosen", async () => {
  useSettings("continuous", "desk");
  const first = await acquire();
  const stages: TraceDetail[] = [];
  expect(await acquireQuickRecordingMediaStream(stages)).toBe(first);
  expect(stages).toMatchObject([{ name: "microphone_permission", durationMs: 0 }]);

  useSettings("continuous", "headset");
  const acquired = acquireQuickRecordingMediaStream();
  const request = await nextRequest();
  expect([request.deviceId, isLive(first)]).toEqual(["headset", false]);
  expect(await Promise.all([acquired, request.answer()])).toSatisfy(([a, b]) => a === b);
});

test("without permission to keep it, the old microphone closes before a new one opens", async () => {
  const first = await acquire();
  const acquired = acquireQuickRecordingMediaStream();
  const request = await nextRequest();
  expect(isLive(first)).toBe(false);
  request.answer();
  expect(isLive(await acquired)).toBe(true);
});

test.each([
  ["a cancel", { code: "MICROPHONE_ACQUISITION_CANCELED" }, () => abort.abort()],
  ["a time-out", { code: "MICROPHONE_ACQUISITION_TIMEOUT" }, () => vi.advanceTimersByTime(10_000)],
  [
    "a forced release",
    { code: "MICROPHONE_ACQUISITION_INTERRUPTED" },
    teardownQuickRecordingMicrophone,
  ],
])("%s while the platform thinks leaves no microphone open", async (_name, error, interrupt) => {
  abort = new AbortController();
  vi.useFakeTimers();
  const acquired = acquireQuickRecordingMediaStream([], { signal: abort.signal });
  const outcome = expect(acquired).rejects.toMatchObject(error);
  await Promise.resolve();
  interrupt();
  const late = requests[0]?.answer() ?? null;
  await outcome;
  vi.useRealTimers();
  await vi.waitUntil(() => !isLive(late));
  expect(state.mediaStream).toBeNull();
});

test("of two acquisitions the newer one gets the microphone", async () => {
  const first = acquireQuickRecordingMediaStream();
  const outcome = expect(first).rejects.toThrow("Microphone startup was interrupted");
  const older = await nextRequest();
  const second = await acquire();
  const late = older.answer();
  await outcome;
  expect([state.mediaStream === second, isLive(second), isLive(late)]).toEqual([true, true, false]);
});

test("a recording that is still preparing keeps its microphone from settings and wake-up", async () => {
  useSettings("continuous");
  recordingLifecycle.begin({ controller: new AbortController(), stopIntent: "process" });
  const stream = await acquire();
  expect(releaseIdleQuickRecordingMicrophone()).toBe(false);
  expect(await prewarmQuickRecordingMicrophoneAfterWake()).toBe(false);
  expect(isLive(stream)).toBe(true);
});

test("a prewarmed microphone yields to a recording that began meanwhile", async () => {
  useSettings("continuous");
  const prewarmed = prewarmQuickRecordingMicrophoneAfterWake();
  const request = await nextRequest();
  const recorded = await acquire();
  const late = request.answer();
  expect(await prewarmed).toBe(false);
  expect([isLive(recorded), isLive(late)]).toEqual([true, false]);
});

test("a microphone opened ahead is closed when the settings changed meanwhile", async () => {
  useSettings("continuous", "desk");
  const prewarmed = prewarmQuickRecordingMicrophoneAfterWake();
  const request = await nextRequest();
  releaseIdleQuickRecordingMicrophone();
  const late = request.answer();
  expect([await prewarmed, isLive(late)]).toEqual([false, false]);
});

test("a refusal reaches the caller as the platform gave it", async () => {
  const acquired = acquireQuickRecordingMediaStream();
  const refusal = new DOMException("Permission denied", "NotAllowedError");
  (await nextRequest()).refuse(refusal);
  await expect(acquired).rejects.toBe(refusal);
});
