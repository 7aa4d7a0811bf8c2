import { setTimeout as delay } from "node:timers/promises";
import { type MeetingRun, startMeetingRun } from "../../tests/harness/meeting.ts";
import { waitFor } from "../../tests/harness/start-shell.ts";
import { repeat, typeLetter } from "./dictations.ts";
import { whenPainted } from "./painted.ts";
import { pidOf, sample } from "./presence.ts";
import { findTree, measureMemoryMb, watchLoad } from "./process-tree.ts";
import type { Row } from "./table.ts";

const SETTLE_MS = 4000;
const BETWEEN_PRESSES_MS = 1500;
const LONG_MEETING_MS = 7_200_000;
/** One in six seconds, by one person after the other. */
const LONG_MEETING_UTTERANCES = 1200;
const UTTERANCES_AT_ONCE = 100;
const MESSAGE_INTERVAL_MS = 300;
const WORD_MS = 300;
const UTTERANCE = "so we looked at the numbers again and they are better than last year ";

const isDictating = `/transcription|dictation/.test(document.querySelector(".overlay-root").dataset.mode)`;

async function pressToPill(run: MeetingRun): Promise<number> {
  const painted = run.tovrin.inPage<number>("overlay", whenPainted(isDictating));
  await delay(BETWEEN_PRESSES_MS);
  const pressedAtMs = Date.now();
  await run.press();
  const paintedAtMs = await painted;
  await run.release();
  await waitFor("the pill to show the meeting again", () =>
    run.tovrin.inPage<boolean>("overlay", `!${isDictating}`),
  );
  return paintedAtMs - pressedAtMs;
}

function speakUtterance(index: number) {
  const startMs = (index * LONG_MEETING_MS) / LONG_MEETING_UTTERANCES;
  return UTTERANCE.split(/(?<= )/).map((text, word) => ({
    text,
    start_ms: startMs + word * WORD_MS,
    end_ms: startMs + (word + 1) * WORD_MS,
    speaker: String(1 + (index % 2)),
    is_final: true,
  }));
}

/** Everything that would have been said in two hours, within seconds. */
async function hearTwoHours(run: MeetingRun): Promise<void> {
  for (let index = 0; index < LONG_MEETING_UTTERANCES; index += UTTERANCES_AT_ONCE) {
    const tokens = Array.from({ length: UTTERANCES_AT_ONCE }, (_, i) => speakUtterance(index + i));
    run.cloud.meetings.say("system", { tokens: tokens.flat() });
    await delay(MESSAGE_INTERVAL_MS);
  }
  await run.waitForView(
    "the whole transcript",
    ({ utterances }) => utterances.length >= LONG_MEETING_UTTERANCES,
  );
}

/** What a meeting takes of the computer, and of whoever dictates during it. */
export async function compareMeeting({
  text,
  startsAfterMs,
  lastsTwoHours,
  count,
}: {
  /** Spoken by the others while it is measured. */
  text: string;
  startsAfterMs: number;
  lastsTwoHours: boolean;
  count: number;
}): Promise<Row[]> {
  const run = await startMeetingRun();
  const pid = pidOf(run.tovrin);
  const measure = async () => {
    const read = watchLoad(() => findTree(pid));
    const loads = await sample(count, () => read().percent);
    return { loads, memory: [measureMemoryMb(pid)] };
  };
  const measureWhileTheySpeak = async () => {
    const [measured] = await Promise.all([measure(), run.say("speakers", text)]);
    return measured;
  };
  try {
    await delay(SETTLE_MS);
    const rest = await measure();
    await run.start();
    await delay(startsAfterMs);
    const early = await measureWhileTheySpeak();
    const pressed = await repeat(count, () => pressToPill(run));
    if (lastsTwoHours) await hearTwoHours(run);
    const late = lastsTwoHours && (await measureWhileTheySpeak());
    const typed = await repeat(count, () => typeLetter(run));
    await run.stopAndSave();

    const compare = (what: string, measured: typeof rest, against: string, other: typeof rest) => [
      {
        what: `${what}: processor`,
        unit: "%" as const,
        values: measured.loads,
        against,
        againstValues: other.loads,
      },
      {
        what: `${what}: memory`,
        unit: "MB" as const,
        values: measured.memory,
        against,
        againstValues: other.memory,
      },
    ];
    return [
      ...compare("Meeting", early, "the same application at rest", rest),
      ...(late ? compare("Meeting after two hours", late, "at its beginning", early) : []),
      {
        what: "Press to pill during a meeting",
        unit: "ms",
        values: pressed,
        target: "50",
        against: "a typed letter appears",
        againstValues: typed,
      },
    ];
  } finally {
    await run.stop();
  }
}
