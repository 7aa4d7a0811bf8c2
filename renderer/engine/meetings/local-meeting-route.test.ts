import { expect, test, vi } from "vitest";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { LocalSpeechEvent } from "../../../src/shared/models/local-speech.ts";
import { startLocalMeetingRealtime } from "./local-meeting-route.ts";
import type { MeetingPcmFrame } from "./meeting-pcm-recorder.ts";
import { getMeetingStatus, getMeetingView } from "./meeting-view.ts";
import type { RunningMeeting } from "./running-meeting.ts";

test("a recogniser that ends is followed by one that gets what was not written down", async () => {
  const sessions: { sessionId: string; frames: number[]; hasEnded: boolean }[] = [];
  const latest = () => sessions.at(-1);
  let tell: (event: LocalSpeechEvent) => void = () => {};
  globalThis.api = {
    onLocalRealtimeAsrEvent: (listener) => {
      tell = listener;
      return () => {};
    },
    startLocalRealtimeAsr: async ({ sessionId }) => {
      sessions.push({ sessionId, frames: [], hasEnded: false });
      return { success: true };
    },
    sendLocalRealtimeAsrAudio: async ({ sessionId, audio }) => {
      const session = sessions.find((session) => session.sessionId === sessionId);
      if (session?.hasEnded) return { success: false, error: "The helper has ended." };
      session?.frames.push(new Uint8Array(audio)[0] ?? 0);
      return { success: true };
    },
    stopLocalRealtimeAsr: vi.fn(async () => ({ success: true }) as never),
    extendMeetingDraft: async () => ({ success: true }),
    showDesktopNotification: async () => ({ success: true }),
  } as Partial<PageBridge> as PageBridge;
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  const write = (text: string, start: number, end: number, keptCount = 0) =>
    tell({
      type: "meeting-snapshot",
      sessionId: latest()?.sessionId ?? "",
      isFinal: true,
      keptCount,
      utterances: [{ id: "", speaker: "Speaker A", start, end, text, words: [], isFinal: true }],
    });

  const meeting = { startedAtMs: 0, draftedUtterances: [] } as Partial<RunningMeeting>;
  const route = await startLocalMeetingRealtime(meeting as RunningMeeting);
  const hear = (from: number, to: number) => {
    for (let frame = from; frame <= to; frame += 1) {
      route.sendFrame({ mixed: Uint8Array.of(frame) } as MeetingPcmFrame);
    }
  };
  hear(1, 20);
  write("Before", 0, 1.25);
  Object.assign(latest() ?? {}, { hasEnded: true });
  hear(21, 23);
  await settle();
  expect(getMeetingStatus().errorMessage).toContain("The helper has ended.");
  hear(24, 25);
  expect(latest()?.frames).toEqual([13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25]);
  write("After", 0.5, 1);
  write("Then", 1, 1.1, 1);
  expect(getMeetingStatus().errorMessage).toBe("");
  expect(getMeetingView()).toMatchObject({
    finalizedUtterances: [
      { text: "Before", start: 0 },
      { text: "After", start: expect.closeTo(1.7), end: expect.closeTo(2.2) },
      { text: "Then", start: expect.closeTo(2.2) },
    ],
  });
  await route.stop();
  const { sessionId } = latest() ?? {};
  expect(api.stopLocalRealtimeAsr).toHaveBeenCalledWith({ sessionId, sequence: 14 });
});
