import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { LocalSpeechEvent } from "../../../src/shared/models/local-speech.ts";
import { startLocalMeetingRealtime } from "./local-meeting-route.ts";
import { createEmptyMeetingDiagnostics } from "./meeting-diagnostics.ts";
import type { MeetingPcmFrame } from "./meeting-pcm-recorder.ts";
import { clearMeetingView, getMeetingStatus, getMeetingView } from "./meeting-view.ts";
import type { RunningMeeting } from "./running-meeting.ts";

/** The controller and its recogniser. Each frame that it hears is known by its number. */
function createRecogniser() {
  let tell: (event: LocalSpeechEvent) => void = () => {};
  const recogniser = {
    sessions: [] as { sessionId: string; frames: number[]; hasEnded: boolean }[],
    latest: () => recogniser.sessions.at(-1),
    load: async (): Promise<void> => {},
    /** So many frames of a session are heard, and the rest has to wait. */
    pace: Infinity,
    catchUp() {
      const { sessionId = "", frames = [] } = recogniser.latest() ?? {};
      const sequence = Math.min(frames.length, recogniser.pace);
      if (sequence > 0) tell({ type: "audio-processed", sessionId, sequence } as LocalSpeechEvent);
    },
    write(text: string, start: number, end: number, { keptCount = 0, isFinal = true } = {}) {
      const utterance = { id: "", speaker: "Speaker A", start, end, text, words: [] };
      tell({
        type: "meeting-snapshot",
        sessionId: recogniser.latest()?.sessionId ?? "",
        isFinal,
        keptCount,
        utterances: [{ ...utterance, isFinal }],
      });
    },
  };
  globalThis.api = {
    onLocalRealtimeAsrEvent: (listener) => {
      tell = listener;
      return () => {};
    },
    startLocalRealtimeAsr: async ({ sessionId }) => {
      try {
        await recogniser.load();
      } catch (error) {
        return { success: false, error: (error as Error).message };
      }
      recogniser.sessions.push({ sessionId, frames: [], hasEnded: false });
      return { success: true };
    },
    sendLocalRealtimeAsrAudio: async ({ sessionId, audio }) => {
      const session = recogniser.sessions.find((session) => session.sessionId === sessionId);
      if (session?.hasEnded) return { success: false, error: "The helper has ended." };
      session?.frames.push(new Uint16Array(audio as ArrayBuffer)[0] ?? 0);
      if (session && session.frames.length <= recogniser.pace) recogniser.catchUp();
      return { success: true };
    },
    stopLocalRealtimeAsr: vi.fn(async () => ({ success: true }) as never),
    cancelLocalRealtimeAsr: async () => ({ success: true }),
    extendMeetingDraft: async () => ({ success: true }),
    showDesktopNotification: async () => ({ success: true }),
  } as Partial<PageBridge> as PageBridge;
  return recogniser;
}

let recogniser: ReturnType<typeof createRecogniser>;
let frameCount = 0;
beforeEach(() => {
  vi.useFakeTimers();
  recogniser = createRecogniser();
  frameCount = 0;
});
afterEach(() => {
  clearMeetingView();
  vi.useRealTimers();
});

const settle = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);
const upTo = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index);

async function startRoute() {
  const meeting = {
    startedAtMs: 0,
    captureMode: "both",
    diagnostics: createEmptyMeetingDiagnostics("both"),
    draftedUtterances: [],
    now: Date.now,
  } as Partial<RunningMeeting>;
  const starting = startLocalMeetingRealtime(meeting as RunningMeeting);
  starting.catch(() => {});
  await settle(500);
  const route = await starting;
  return {
    ...route,
    async hear(count: number) {
      for (let frame = 0; frame < count; frame += 1) {
        frameCount += 1;
        route.sendFrame({ mixed: new Uint16Array([frameCount]) as object } as MeetingPcmFrame);
        await settle();
      }
    },
  };
}

test("a recogniser that ends is followed by one that gets what was not written down", async () => {
  const route = await startRoute();
  await route.hear(20);
  recogniser.write("Before", 0, 1.25);
  Object.assign(recogniser.latest() ?? {}, { hasEnded: true });
  await route.hear(1);
  expect(getMeetingStatus().errorMessage).toContain("The helper has ended.");
  await route.hear(4);
  expect(recogniser.latest()?.frames).toEqual(upTo(13, 25));
  recogniser.write("After", 0.5, 1);
  recogniser.write("Then", 1, 1.1, { keptCount: 1 });
  expect(getMeetingStatus().errorMessage).toBe("");
  expect(getMeetingView()).toMatchObject({
    finalizedUtterances: [
      { text: "Before", start: 0 },
      { text: "After", start: expect.closeTo(1.7), end: expect.closeTo(2.2) },
      { text: "Then", start: expect.closeTo(2.2) },
    ],
    gaps: [],
  });
  await route.stop();
  const { sessionId } = recogniser.latest() ?? {};
  expect(api.stopLocalRealtimeAsr).toHaveBeenCalledWith({ sessionId, sequence: 14 });
});

test("a long sentence in the middle of which its recogniser ends is there to the last word", async () => {
  const route = await startRoute();
  await route.hear(400);
  recogniser.write("It went on and on", 0, 39.5, { isFinal: false });
  Object.assign(recogniser.latest() ?? {}, { hasEnded: true });
  await route.hear(5);
  expect(recogniser.latest()?.frames).toEqual(upTo(396, 405));
  recogniser.write("and on", 0, 1);
  expect(getMeetingView().finalizedUtterances).toMatchObject([
    { text: "It went on and on", isFinal: true },
    { text: "and on", start: 39.5 },
  ]);
  await route.stop();
});

test("nothing is lost while the model loads, though the first try fails and the meeting ends", async () => {
  const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const loads = [first, second];
  recogniser.load = async () => loads.shift()?.promise;
  const route = await startRoute();
  expect(route.loading).not.toBeNull();
  await route.hear(900);
  first.reject(new Error("The helper has ended."));
  await settle();
  await route.hear(100);
  const stopping = route.stop();
  second.resolve();
  await settle(1000);
  await stopping;
  expect(recogniser.latest()?.frames).toEqual(upTo(1, 1000));
  expect(getMeetingView().gaps).toEqual([]);
});

test("a model that never loads is told at once, or as soon as it is known", async () => {
  recogniser.load = () => Promise.reject(new Error("Download the model first."));
  await expect(startRoute()).rejects.toThrow("Download the model first.");
  const load = Promise.withResolvers<void>();
  recogniser.load = () => load.promise;
  const { loading } = await startRoute();
  load.reject(new Error("There is no memory."));
  await expect(loading).rejects.toThrow("There is no memory.");
});

test("a recogniser that can't keep up comes back to what is being said, and the rest is marked", async () => {
  const route = await startRoute();
  recogniser.pace = 100;
  await route.hear(900);
  recogniser.pace = Infinity;
  recogniser.catchUp();
  await settle();
  const heard = recogniser.latest()?.frames ?? [];
  const missing = upTo(1, 900).filter((frame) => !heard.includes(frame));
  const [first = 0] = missing;
  const last = missing.at(-1) ?? 0;
  expect(missing).toEqual(upTo(first, last));
  expect(missing.length).toBeGreaterThan(250);
  const gap = { side: "all", start: (first - 1) / 10, end: expect.closeTo(last / 10) };
  expect(getMeetingView().gaps).toEqual([gap]);
  recogniser.write("Late", (heard.length - 10) / 10, heard.length / 10);
  expect(getMeetingView().finalizedUtterances).toMatchObject([
    { text: "Late", start: expect.closeTo(89), end: expect.closeTo(90) },
  ]);
  await route.stop();
});

test("a recogniser that no longer answers is replaced, and nothing is lost", async () => {
  const route = await startRoute();
  recogniser.pace = 100;
  await route.hear(500);
  await settle(60_000);
  recogniser.pace = Infinity;
  await route.hear(300);
  await route.hear(1);
  expect(recogniser.sessions).toHaveLength(2);
  expect(recogniser.latest()?.frames).toEqual(upTo(1, 801));
  expect(getMeetingView().gaps).toEqual([]);
  await route.stop();
});
