import { setTimeout as delay } from "node:timers/promises";
import { UNFINISHED_MESSAGE } from "../../src/main/history/history-store.ts";
import type { MeetingStatus } from "../../src/shared/engine/engine-state.ts";
import type { MeetingListResult } from "../../src/shared/history/history-records.ts";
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

const slip = ({ chance, press, release, takeHands }: DayRun): Promise<void> =>
  takeHands(async () => {
    await press();
    await delay(chance.between(SLIP_MS));
    await release();
  });

/** When nobody has listened, the keys would begin a request in place of ending one. */
const endHandsFree = async (run: DayRun) => {
  if (await run.findListening()) await run.strike("ctrl", "super");
};

const speakHandsFree = (run: DayRun) =>
  run.say(
    () => run.strike("ctrl", "super", "space"),
    () => endHandsFree(run),
  );

async function ask(run: DayRun): Promise<void> {
  // Whoever has chosen Local has no copilot.
  const route = "api.getConfig().then(({ routing }) => routing.transcription.mode)";
  if ((await run.inPage("main", route)) === "local") return;
  await run.say(
    () => run.strike("ctrl", "super", "c"),
    () => endHandsFree(run),
    async (text) => {
      text.isForPanel = run.chance() < 0.3;
    },
  );
}

const cancel = (run: DayRun) =>
  run.dictate(async (text) => {
    text.isCanceled = true;
    await run.inPage("overlay", `api.overlayAction({ type: "cancel" })`);
  });

const rewrite = (run: DayRun) =>
  run.dictate(() => run.inPage("overlay", `api.overlayAction({ type: "toggle_improve" })`));

/**
 * As the toast of the newest failure offers it. What a crash cut short may stand there already, or
 * have been cancelled right before: nobody asks for that again. Nor is there a toast of earlier rounds.
 */
async function retry(run: DayRun): Promise<void> {
  const hasFailed = ({ status, audioSize, reason }: StoredRequest) =>
    status === "error" && audioSize > 0 && reason !== UNFINISHED_MESSAGE;
  const requestId = run.readStored().findLast(hasFailed)?.requestId;
  if (!requestId) return;
  const text = run.spoken.find((other) => other.requestId === firstRequestId(requestId));
  // Its notice has gone with the first press.
  if (!text || text.isRetried || text.isCanceled) return;
  text.isRetried = true;
  const action = { type: "toast_click", action: { kind: "retry", label: "Retry", requestId } };
  await run.lookAtToast(`void api.overlayAction(${JSON.stringify(action)})`);
}

async function changeSettings({ chance, inPage }: DayRun): Promise<void> {
  const permissionMode = chance.pick(["continuous", "per_recording"]);
  const change = { app: { microphone: { permissionMode } } };
  await inPage("main", `api.saveConfig(${JSON.stringify(change)})`);
}

async function sleepAndWake({ chance, tovrin, untilNoSlip }: DayRun): Promise<void> {
  await untilNoSlip();
  await tovrin.shell.power("suspend");
  await delay(chance.between(SLEEP_MS));
  await tovrin.shell.power("resume");
}

/** Speech is heard by the service, or by this computer, and tidied there or written as it was spoken. */
async function chooseRoute({ chance, inPage }: DayRun): Promise<void> {
  const mode = chance.pick(["local", "cloud"]);
  const improveWritingStartMode = chance.pick(["raw", "improve"]);
  const form = { mode, improveWritingStartMode };
  await inPage("main", `api.saveAudioTranscriptionSettings(${JSON.stringify(form)})`);
}

/** The next requests go over a live connection, or are uploaded. */
const signInAnew = ({ chance, changeAccount, cloud, inPage }: DayRun): Promise<void> =>
  changeAccount(async () => {
    cloud.script.transport = chance.pick(["realtime", "batch"]);
    await inPage("main", "api.authSignOut()");
  });

const command = ({ inPage }: DayRun, name: string, ...args: string[]) =>
  inPage("main", `api.invokeEngine("${name}", ${JSON.stringify(args)})`);

const readMeetingStatus = async ({ inPage }: DayRun) =>
  (await inPage<{ meeting?: MeetingStatus }>("main", "api.getEngineState()")).meeting;

const countMeetings = async ({ inPage }: DayRun) =>
  (await inPage<MeetingListResult>("main", "api.listMeetings({})")).total;

/** However it ends, it is saved: after a sign-out, only the history says so. */
const holdMeeting = (run: DayRun, end: () => Promise<unknown>): Promise<void> =>
  run.attendMeeting(async () => {
    const before = await countMeetings(run);
    await command(run, "setMeetingCaptureMode", "microphone");
    await command(run, "toggleMeeting");
    const isActive = async () => (await readMeetingStatus(run))?.isMeetingActive;
    await waitFor("the meeting", isActive, MEETING_START_TIMEOUT_MS);
    await delay(run.chance.between(MEETING_MS));
    await end();
    const isSaved = async () => (await countMeetings(run)) > before;
    await waitFor("the saved meeting", isSaved);
  });

const holdWholeMeeting = (run: DayRun) => holdMeeting(run, () => command(run, "toggleMeeting"));

const signOutInMeeting = (run: DayRun) =>
  holdMeeting(run, () => run.changeAccount(() => run.inPage("main", "api.authSignOut()")));

/** Back and forth, also while the last text is still on its way. */
async function useWindowsInTurn(run: DayRun): Promise<void> {
  for (let left = run.chance.pick([2, 3, 4]); left > 0; left -= 1) {
    for (const window of run.windows.toReversed()) {
      await run.say(async () => {
        await window.focus();
        await run.press();
      }, run.release);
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
  await clickOnToast(run, "toast_click");
}

const clickOnToast = ({ lookAtToast }: DayRun, action: string) =>
  lookAtToast(`document.querySelector('[data-overlay-action="${action}"]')?.click()`);

/** Both take the clipboard, which a text may need for its paste. */
async function copy(run: DayRun): Promise<void> {
  await clickOnToast(run, "toast_copy_details");
  await command(run, "copyLastTranscription");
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
  ["copy", 2, copy],
  ["settings", 2, changeSettings],
  ["another route", 2, chooseRoute],
  ["sleep and wake", 1, sleepAndWake],
  ["new sign-in", 1, signInAnew],
  ["meeting", 1, holdWholeMeeting],
  ["sign-out in a meeting", 1, signOutInMeeting],
  ["two windows in turn", 3, useWindowsInTurn],
  ["failing sentences", 3, failOnTheWay],
  ["microphone unplugged", 1, unplugMicrophone],
];
