import { expect, test, vi } from "vitest";
import {
  createMeetingSessionController,
  isLegalMeetingTransition,
  MEETING_PHASES,
  type MeetingTerms,
} from "./meeting-session-controller.ts";

const TERMS: MeetingTerms = { requestId: "one", executionMode: "cloud", captureMode: "both" };

test("only these moves are possible, and an illegal one changes nothing", () => {
  const moves = MEETING_PHASES.map(
    (from) => `${from}: ${MEETING_PHASES.filter((to) => isLegalMeetingTransition(from, to))}`,
  );
  expect(moves).toEqual([
    "idle: starting",
    "starting: idle,recording,failed",
    "recording: idle,finalizing,failed",
    "finalizing: recoverable,saved,failed",
    "recoverable: idle,finalizing,failed",
    "saved: idle",
    "failed: idle,starting,recoverable",
  ]);
  const session = createMeetingSessionController();
  const before = session.getSnapshot();
  expect(() => session.recording()).toThrow("Illegal Meeting transition idle -> recording.");
  expect(session.getSnapshot()).toEqual(before);
});

test("drafts are written one after the other, each under the meeting it was made for", async () => {
  const session = createMeetingSessionController();
  session.begin(TERMS);
  session.recording();
  const first = Promise.withResolvers<void>();
  const write = vi.fn().mockReturnValueOnce(first.promise).mockResolvedValue(undefined);
  const failing = session.queueCheckpoint(write, { text: "a" });
  void session.queueCheckpoint(write, { text: "b" });
  expect(session.getSnapshot()).toMatchObject({ revision: 4, checkpointSequence: 2 });
  session.finalizing();
  expect(session.reset()).toMatchObject({ phase: "idle", revision: 6, checkpointSequence: 0 });
  await vi.waitFor(() => expect(write).toHaveBeenCalledOnce());

  first.reject(new Error("The database is busy."));
  await expect(failing).rejects.toThrow("busy");
  await session.waitForCheckpoints();
  expect(write.mock.calls).toEqual([
    [{ text: "a", requestId: "one", checkpointSequence: 1 }],
    [{ text: "b", requestId: "one", checkpointSequence: 2 }],
  ]);
});
