import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { createChance } from "../dev/long-day/chance.ts";
import type { MeetingListResult } from "../src/shared/history/history-records.ts";
import type { MeetingSource } from "../src/shared/meetings/cloud-meeting.ts";
import { signIn } from "./harness/dictation.ts";
import { type MeetingRun, startMeetingRun } from "./harness/meeting.ts";
import { waitFor } from "./harness/start-shell.ts";
import { startTovrin } from "./harness/start-tovrin.ts";

// Half an hour of talk within a minute, on connections that break.

const SENTENCES_IN_TEN_MINUTES = 60;
const BETWEEN_SENTENCES_MS = 60;
/** A broken connection takes along what is still on its way, and the machine may be busy. */
const ON_ITS_WAY_MS = 400;
const SIDES: MeetingSource[] = ["mic", "system"];

let run: MeetingRun;
beforeAll(async () => {
  run = await startMeetingRun();
});
afterAll(() => run?.stop());

/** The same numbers in each run, so that a failure can be seen again. */
const chance = createChance(20_261_225);
const spoken: string[] = [];

const isOpen = (side: MeetingSource) =>
  run.cloud.meetings
    .hosted()
    .at(-1)
    ?.sides.some(({ source, socket }) => source === side && socket.readyState === socket.OPEN);

/** Whether the service got to recognise it. */
function speak(side: MeetingSource, isFinal: boolean): boolean {
  if (!isOpen(side)) return false;
  const text = `sentence${spoken.length}`;
  spoken.push(text);
  const token = { text: ` ${text}`, start_ms: 0, end_ms: 900, speaker: "1", is_final: isFinal };
  run.cloud.meetings.say(side, { tokens: [token] });
  return true;
}

async function talkForTenMinutes(): Promise<void> {
  for (let count = 0; count < SENTENCES_IN_TEN_MINUTES; count += 1) {
    const side = chance.pick(SIDES);
    const isCutShort = chance() < 0.15;
    const isHeard = speak(side, !isCutShort);
    await delay(BETWEEN_SENTENCES_MS);
    if (!isHeard || !isCutShort) continue;
    await delay(ON_ITS_WAY_MS);
    run.cloud.meetings.drop(chance() < 0.3 ? undefined : side);
  }
}

/** Somebody is in the middle of a sentence. */
async function speakOn(side: MeetingSource): Promise<void> {
  await waitFor("a connection", () => speak(side, false));
  const text = spoken.at(-1) ?? "";
  await run.waitForView("the last words", ({ provisionalUtterances }) =>
    provisionalUtterances.some((utterance) => utterance.text === text),
  );
}

const savedTexts = async (tovrin = run.tovrin) => {
  const code = "api.listMeetings({ limit: 3 })";
  const { items } = await tovrin.inPage<MeetingListResult>("main", code);
  return items.map(({ finalText }) => finalText ?? "");
};

it("loses no word that was recognised, and says where it was deaf", async () => {
  const { cloud, tovrin } = run;
  await run.start();
  await talkForTenMinutes();
  cloud.goOfflineFor(5000);
  await run.waitForView("word of it", ({ errorMessage }) => /nobody is heard/.test(errorMessage));
  await run.waitForView("its end", ({ errorMessage }) => errorMessage === "");
  await speakOn("system");
  await tovrin.shell.power("suspend");
  await tovrin.shell.power("resume");
  await run.waitForView("the saved meeting", ({ statusText }) => statusText === "Saved");

  await run.start();
  await talkForTenMinutes();
  await speakOn("mic");
  await waitFor("its draft", async () =>
    (await run.latestDraft())?.utterances.some(({ text }) => text === spoken.at(-1)),
  );
  await tovrin.shell.crash((await tovrin.window("engine")).id);
  await run.waitForView("the saved meeting", ({ statusText }) => statusText === "Saved");

  await run.start();
  await talkForTenMinutes();
  await speakOn("system");
  cloud.goOfflineFor(3000);
  await run.stopAndSave();

  const texts = await savedTexts();
  const words = new Set(texts.join(" ").split(/\s+/));
  expect(spoken.length).toBeGreaterThan(SENTENCES_IN_TEN_MINUTES);
  expect(spoken.filter((text) => !words.has(text))).toEqual([]);
  expect(texts[2]).toMatch(/\] Not heard for 0:0[5-9]\n/);
});

it("saves what a power cut left behind, once somebody has signed in", async () => {
  // The last test ended without a line.
  run.cloud.goOfflineFor(0);
  await run.start();
  run.understand("before the lights went out");
  await waitFor("the draft", async () => (await run.latestDraft())?.utterances.length);
  const { home, process, exited } = run.tovrin;
  process.kill("SIGKILL");
  await exited;
  const env = { ...run.desktop.env, ...run.desk.env, TOVRIN_CLOUD_BASE_URL: run.cloud.baseUrl };
  const next = startTovrin({ home, env });
  try {
    await next.waitForLine('"stage":"hotkey-ready"');
    await signIn(next);
    await waitFor("the saved meeting", async () =>
      (await savedTexts(next))[0]?.includes("before the lights went out"),
    );
  } finally {
    await next.stop();
  }
});
