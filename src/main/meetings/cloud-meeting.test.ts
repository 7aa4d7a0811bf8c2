import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import type { DevCloud } from "../../../dev/cloud/server.ts";
import { startSignedInCloud } from "../../../dev/cloud/signed-in-cloud.ts";
import type { MeetingSpeechToken } from "../../shared/cloud/meeting-protocol.ts";
import type { MeetingUtterance } from "../../shared/history/history-records.ts";
import type { CloudMeetingRealtimeEvent } from "../../shared/meetings/cloud-meeting.ts";
import { applyTranscriptChange } from "../../shared/meetings/transcript-change.ts";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import * as cloudMeeting from "./cloud-meeting-handlers.ts";

vi.mock("electron", () => import("../../../dev/cloud/plain-shell.ts"));
vi.setConfig({ testTimeout: 30_000 });

const WAIT = { timeout: 10_000, interval: 20 };

let cloud: DevCloud;
let shell: Awaited<ReturnType<typeof startSignedInCloud>>["shell"];
let ctx: Awaited<ReturnType<typeof startSignedInCloud>>["ctx"];
let meetingMode: "cloud" | "local" = "cloud";
const events: CloudMeetingRealtimeEvent[] = [];

// The engine's messages on one end, the service on the other.
beforeAll(async () => {
  const signedIn = await startSignedInCloud("pro");
  ({ cloud, shell, ctx } = signedIn);
  const getConfig = () => ({
    ...DEFAULT_CONFIG,
    routing: { ...DEFAULT_CONFIG.routing, meeting: { mode: meetingMode } },
  });
  cloudMeeting.register({ ...signedIn.ctx, getConfig }, shell.registry);
  shell.onEvent("cloud-meeting-realtime-event", (event) => void events.push(event));
});
afterAll(() => cloud.stop());
beforeEach(() => void events.splice(0));

const start = (captureMode: "both" | "microphone" = "both") =>
  shell.invoke("cloud-meeting-realtime-start", { captureMode, traceId: "meeting-1" });
const stop = () => shell.invoke("cloud-meeting-realtime-stop");
const cancel = () => shell.invoke("cloud-meeting-realtime-cancel");
const hosted = () => cloud.meetings.hosted().at(-1);
const errors = () => events.flatMap((event) => (event.type === "error" ? [event.error] : []));
const word = (text: string, more: MeetingSpeechToken | object = {}): MeetingSpeechToken => ({
  text,
  start_ms: 0,
  end_ms: 500,
  is_final: true,
  ...more,
});

function lastSnapshot() {
  const snapshots = events.filter((event) => event.type === "snapshot");
  const last = snapshots.at(-1);
  if (!last) throw new Error("No snapshot came.");
  // Each brings only what is new.
  const utterances = snapshots.reduce<MeetingUtterance[]>(
    (before, change) => applyTranscriptChange(before, change),
    [],
  );
  return { ...last, utterances };
}

const openSockets = () =>
  hosted()?.sides.filter(({ socket }) => socket.readyState === socket.OPEN).length;

it("brings the words of both sides, and ends with the bill", async () => {
  expect(await start()).toMatchObject({ success: true, allowedSeconds: 36_000 });
  cloud.meetings.say("system", { tokens: [word(" Hello", { start_ms: 2000, speaker: "1" })] });
  cloud.meetings.say("mic", { tokens: [word(" Hi"), word(" the", { is_final: false })] });
  await vi.waitFor(() => expect(lastSnapshot().utterances).toHaveLength(2), WAIT);
  expect(lastSnapshot()).toMatchObject({
    utterances: [
      { speaker: "You", source: "mic", text: "Hi", isFinal: true },
      { speaker: "Speaker A", source: "system", text: "Hello" },
    ],
    provisionalUtterances: [{ speaker: "You", text: "the", isFinal: false }],
  });
  const frame = new Uint8Array(3200);
  await shell.invoke("cloud-meeting-realtime-audio", { mic: frame, system: frame });
  await vi.waitFor(
    () => expect(hosted()?.sides.map((side) => side.receivedBytes)).toEqual([3200, 3200]),
    WAIT,
  );
  expect(await stop()).toMatchObject({
    success: true,
    utterances: [{ text: "Hello" }, { text: "Hi" }],
    diagnostics: { transcriptGaps: [], billedSeconds: 1 },
  });
  expect(lastSnapshot().provisionalUtterances).toEqual([]);
  expect(hosted()).toMatchObject({ state: "finished", durationSeconds: 1 });
  expect(await stop()).toEqual({ success: false, error: "Cloud meeting is not active." });
});

it("needs no right but the one to cloud meetings", async () => {
  cloud.script.entitlements = { cloudAccess: false };
  await ctx.syncAccountProfile();
  expect(await start()).toMatchObject({ success: true });
  await cancel();
  cloud.script.entitlements = {};
  await ctx.syncAccountProfile();
});

it("tells of a flood of words a few times a second, and of the last one soon", async () => {
  await start();
  const texts = Array.from({ length: 40 }, (_, index) => `word ${index}`);
  for (const text of texts) cloud.meetings.say("mic", { tokens: [word(text)] });
  await vi.waitFor(() => expect(lastSnapshot().utterances).toHaveLength(texts.length), WAIT);
  expect(events.length).toBeLessThan(5);
  await cancel();
});

it("goes on after a lost network, and speaks of it once", async () => {
  await start();
  cloud.meetings.say("system", { tokens: [word(" Before", { speaker: "1" })] });
  await vi.waitFor(() => expect(lastSnapshot().utterances).toHaveLength(1), WAIT);
  cloud.goOfflineFor(2500);
  await vi.waitFor(() => expect(lastSnapshot().diagnostics.transcriptGaps).toHaveLength(2), WAIT);
  expect(errors()).toHaveLength(1);
  cloud.meetings.say("system", { tokens: [word(" After", { speaker: "1" })] });
  await vi.waitFor(() => expect(lastSnapshot().utterances).toHaveLength(2), WAIT);
  const [gap] = lastSnapshot().diagnostics.transcriptGaps;
  expect((gap?.endedAtMs ?? 0) - (gap?.startedAtMs ?? 0)).toBeGreaterThan(2500);
  const [, after] = lastSnapshot().utterances;
  expect(after).toMatchObject({ text: "After", speaker: "Speaker B" });
  expect(after?.start).toBeGreaterThan(2.5);
  expect(after?.id).toMatch(/:system:1:1$/);
  await cancel();
});

it("takes a new connection when the old one has gone silent", async () => {
  await start();
  hosted()?.sides[0]?.socket.pause();
  await vi.waitFor(() => expect(hosted()?.sides).toHaveLength(3), { timeout: 25_000 });
  await vi.waitFor(() => expect(lastSnapshot().diagnostics.transcriptGaps).toHaveLength(1), WAIT);
  await cancel();
});

it("gives a side up after its third new connection breaks", async () => {
  await start();
  for (let connections = 2; connections <= 5; connections += 1) {
    await vi.waitFor(() => expect(openSockets()).toBe(2), WAIT);
    expect(hosted()?.sides).toHaveLength(connections);
    cloud.meetings.drop("mic");
  }
  const error = "mic transcription stopped after repeated connection failures.";
  await vi.waitFor(() => expect(errors()).toEqual([error]), WAIT);
  expect(openSockets()).toBe(1);
  await cancel();
  expect(hosted()?.state).toBe("cancelled");
});

it("ends a meeting that brought nothing but a failure with that failure", async () => {
  await start("microphone");
  cloud.meetings.say("mic", { error_code: 503, error_message: " No model is free. " });
  cloud.meetings.say("mic", { tokens: [word(" hm", { is_final: false })] });
  await vi.waitFor(() => expect(lastSnapshot().provisionalUtterances).toHaveLength(1), WAIT);
  expect(lastSnapshot().provisionalUtterances[0]?.speaker).toBe("Speaker A");
  expect(await stop()).toEqual({ success: false, error: "No model is free." });
  expect(hosted()?.state).toBe("cancelled");
});

it("keeps what it has when the speech service never says that it is done", async () => {
  await start();
  cloud.meetings.say("mic", { tokens: [word(" Kept")] });
  await vi.waitFor(() => expect(lastSnapshot().utterances).toHaveLength(1), WAIT);
  cloud.script.silent = true;
  const startedAtMs = Date.now();
  expect(await stop()).toMatchObject({ success: true, utterances: [{ text: "Kept" }] });
  cloud.script.silent = false;
  expect(Date.now() - startedAtMs).toBeGreaterThan(4900);
});

it("admits one meeting at a time, and forgets that of a page that is gone", async () => {
  const first = start();
  expect(await start()).toEqual({ success: false, error: "A cloud meeting is already active." });
  await first;
  shell.page.emit("render-process-gone" as never);
  await vi.waitFor(() => expect(hosted()?.state).toBe("cancelled"), WAIT);
  // A token that was revoked meanwhile is renewed on the way.
  cloud.revokeApiTokens();
  expect(await start()).toMatchObject({ success: true });
  expect(await cancel()).toEqual({ success: true });
  expect(await cancel()).toEqual({ success: true });
});

it("says why the service or the settings admit no meeting", async () => {
  cloud.script.refuseNext({
    path: "/v2/meeting/session",
    status: 403,
    message: "No time is left.",
  });
  expect(await start()).toEqual({ success: false, error: "No time is left." });
  meetingMode = "local";
  expect(await start()).toEqual({
    success: false,
    error: "Local meetings use Tovrin Local Meetings.",
  });
  meetingMode = "cloud";
  expect(await start()).toMatchObject({ success: true });
  await cancel();
});

it("asks for names only when there is something to read them from", async () => {
  const infer = (transcriptText: string) => shell.invoke("infer-speaker-names", { transcriptText });
  const introduction = "[00:03] Speaker A: hello my name is robin";
  expect(await infer(introduction)).toEqual({
    success: true,
    speakerNames: { "Speaker A": "Robin" },
  });
  expect(await infer(`${"x".repeat(8000)}\n${introduction}`)).toMatchObject({ speakerNames: {} });
  const before = cloud.received.requests.length;
  expect(await infer("  ")).toEqual({ success: true, speakerNames: {} });
  expect(cloud.received.requests).toHaveLength(before);
});
