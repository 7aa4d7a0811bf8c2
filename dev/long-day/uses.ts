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
const READ_MS = [300, 4000] as const;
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
  // Its notice has gone with the first press.
  if (text?.isRetried) return;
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

const command = ({ inPage }: DayRun, name: string, ...args: string[]) =>
  inPage("main", `api.invokeEngine("${name}", ${JSON.stringify(args)})`);

const readMeetingStatus = async ({ inPage }: DayRun) =>
  (await inPage<{ meeting?: MeetingStatus }>("main", "api.getEngineState()")).meeting;

/** However it ends, it is saved. */
async function holdMeeting(run: DayRun, end: () => Promise<unknown>): Promise<void> {
  await command(run, "setMeetingCaptureMode", "microphone");
  await command(run, "toggleMeeting");
  const isActive = async () => (await readMeetingStatus(run))?.isMeetingActive;
  await waitFor("the meeting", isActive, MEETING_START_TIMEOUT_MS);
  await delay(run.chance.between(MEETING_MS));
  await end();
  const isSaved = async () => (await readMeetingStatus(run))?.statusText === "Saved";
  await waitFor("the saved meeting", isSaved);
}

const holdWholeMeeting = (run: DayRun) => holdMeeting(run, () => command(run, "toggleMeeting"));

async function signOutInMeeting(run: DayRun): Promise<void> {
  await holdMeeting(run, () => run.inPage("main", "api.authSignOut()"));
  await run.signInAgain();
}

/** Back and forth, also while the last text is still on its way. */
async function useWindowsInTurn(run: DayRun): Promise<void> {
  for (let left = run.chance.pick([2, 3, 4]); left > 0; left -= 1) {
    for (const window of run.windows.toReversed()) {
      await window.focus();
      await run.dictate();
      await delay(run.chance.between(PAUSES_MS));
    }
  }
}

/** Some of them fail, and their user speaks on, or presses what the notice offers. */
async function failOnTheWay(run: DayRun): Promise<void> {
  for (let left = run.chance.pick([2, 3, 4]); left > 0; left -= 1) {
    const error = { code: "unavailable", message: "Out of order." };
    if (run.chance() < 0.6) run.moods.push({ error });
    await run.dictate();
    await delay(run.chance.between(PAUSES_MS));
  }
  if (run.chance() < 0.3) return;
  await delay(run.chance.between(READ_MS));
  // What is asked for again may come behind what was spoken later; the notice is for all that failed.
  for (const text of run.spoken) text.isRetried = true;
  const button = `button[data-overlay-action="toast_click"]`;
  await run.inPage("overlay", `document.querySelector(${JSON.stringify(button)})?.click()`);
}

/** What the engine page hears with, as far as it was opened since the last look. */
const KNOW_MICROPHONES = `void (globalThis.openMicrophones ??= (() => {
  const tracks = [];
  const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    const stream = await open(wanted);
    tracks.push(...stream.getAudioTracks());
    return stream;
  };
  return tracks;
})())`;
const UNPLUG_MICROPHONES = `(() => {
  for (const track of globalThis.openMicrophones.splice(0)) {
    if (track.readyState === "ended") continue;
    track.stop();
    track.dispatchEvent(new Event("ended"));
  }
})()`;

async function unplugMicrophone(run: DayRun): Promise<void> {
  await run.inPage("engine", KNOW_MICROPHONES);
  await run.dictate(() => run.inPage("engine", UNPLUG_MICROPHONES));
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
  ["meeting", 1, holdWholeMeeting],
  ["sign-out in a meeting", 1, signOutInMeeting],
  ["two windows in turn", 3, useWindowsInTurn],
  ["failing sentences", 3, failOnTheWay],
  ["microphone unplugged", 1, unplugMicrophone],
];
