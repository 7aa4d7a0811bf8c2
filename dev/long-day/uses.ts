import { setTimeout as delay } from "node:timers/promises";
import { UNFINISHED_MESSAGE } from "../../src/main/history/history-store.ts";
import type { MeetingStatus } from "../../src/shared/engine/engine-state.ts";
import { signIn } from "../../tests/harness/dictation.ts";
import { waitFor } from "../../tests/harness/start-shell.ts";
import type { DayRun } from "./day-run.ts";
import { firstRequestId, type StoredRequest } from "./spoken-texts.ts";

/** Something that may happen, so many times as often as the others. */
export type Act = readonly [name: string, weight: number, act: (run: DayRun) => Promise<unknown>];

const PAUSES_MS = [50, 400] as const;
const SLIP_MS = [20, 150] as const;
const SLEEP_MS = [300, 2000] as const;
const MEETING_MS = [2000, 5000] as const;
const MEETING_START_TIMEOUT_MS = 8000;

async function dictateInARow(run: DayRun, mayInterrupt: () => Promise<unknown>): Promise<void> {
  for (let left = run.chance.pick([1, 2, 3, 4]); left > 0; left -= 1) {
    await run.dictate(mayInterrupt);
    await delay(run.chance.between(PAUSES_MS));
  }
}

async function slip({ chance, press, release }: DayRun): Promise<void> {
  await press();
  await delay(chance.between(SLIP_MS));
  await release();
}

/** When nobody has listened, the keys would begin a request in place of ending one. */
const endHandsFree = async (run: DayRun) => {
  if (await run.findListening()) await run.strike("ctrl", "super");
};

const speakHandsFree = (run: DayRun) =>
  run.say(
    () => run.strike("ctrl", "super", "space"),
    () => endHandsFree(run),
  );

const ask = (run: DayRun) =>
  run.say(
    () => run.strike("ctrl", "super", "c"),
    () => endHandsFree(run),
    async (text) => {
      text.isForPanel = run.chance() < 0.3;
    },
  );

const cancel = (run: DayRun) =>
  run.dictate(async (text) => {
    text.isCanceled = true;
    await run.inPage("overlay", `api.overlayAction({ type: "cancel" })`);
  });

const rewrite = (run: DayRun) =>
  run.dictate(() => run.inPage("overlay", `api.overlayAction({ type: "toggle_improve" })`));

/**
 * As the toast of the newest failure offers it. What a crash cut short may stand there already, or
 * have been cancelled right before: nobody asks for that again.
 */
async function retry(run: DayRun): Promise<void> {
  const hasFailed = ({ status, audioSize, reason }: StoredRequest) =>
    status === "error" && audioSize > 0 && reason !== UNFINISHED_MESSAGE;
  const requestId = run.readStored().findLast(hasFailed)?.requestId;
  if (!requestId) return;
  const text = run.spoken.find((other) => other.requestId === firstRequestId(requestId));
  if (text) text.isRetried = true;
  const action = { type: "toast_click", action: { kind: "retry", label: "Retry", requestId } };
  await run.inPage("overlay", `api.overlayAction(${JSON.stringify(action)})`);
}

async function changeSettings({ chance, inPage }: DayRun): Promise<void> {
  const permissionMode = chance.pick(["continuous", "per_recording"]);
  const change = { app: { microphone: { permissionMode } } };
  await inPage("main", `api.saveConfig(${JSON.stringify(change)})`);
}

async function sleepAndWake({ chance, tovrin }: DayRun): Promise<void> {
  await tovrin.shell.power("suspend");
  await delay(chance.between(SLEEP_MS));
  await tovrin.shell.power("resume");
}

/** The next requests go over a live connection, or are uploaded. */
async function signInAnew({ chance, cloud, inPage, tovrin }: DayRun): Promise<void> {
  cloud.script.transport = chance.pick(["realtime", "batch"]);
  await inPage("main", "api.authSignOut()");
  await signIn(tovrin);
}

async function holdMeeting({ chance, inPage }: DayRun): Promise<void> {
  const command = (name: string, ...args: string[]) =>
    inPage("main", `api.invokeEngine("${name}", ${JSON.stringify(args)})`);
  const readStatus = async () =>
    (await inPage<{ meeting?: MeetingStatus }>("main", "api.getEngineState()")).meeting;
  const isActive = async () => (await readStatus())?.isMeetingActive;
  await command("setMeetingCaptureMode", "microphone");
  await command("toggleMeeting");
  await waitFor("the meeting", isActive, MEETING_START_TIMEOUT_MS);
  await delay(chance.between(MEETING_MS));
  await command("toggleMeeting");
  await waitFor("the saved meeting", async () => (await readStatus())?.statusText === "Saved");
}

export const listUses = (mayInterrupt: () => Promise<unknown>): readonly Act[] => [
  ["dictations in a row", 8, (run) => dictateInARow(run, mayInterrupt)],
  ["hands-free", 3, speakHandsFree],
  ["question", 3, ask],
  ["cancel", 3, cancel],
  ["slip of the key", 2, slip],
  ["rewrite", 2, rewrite],
  ["retry", 2, retry],
  ["settings", 2, changeSettings],
  ["sleep and wake", 1, sleepAndWake],
  ["new sign-in", 1, signInAnew],
  ["meeting", 1, holdMeeting],
];
