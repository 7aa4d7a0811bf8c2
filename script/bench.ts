import { loadavg } from "node:os";
import { setTimeout as delay } from "node:timers/promises";
import {
  type BenchRun,
  compareDictations,
  dictateOnce,
  holdKeys,
  holdMicrophone,
  startBenchRun,
  switchTransport,
} from "../dev/bench/dictations.ts";
import { compareThroughDrop } from "../dev/bench/dropped-connection.ts";
import { compareLocalDictations } from "../dev/bench/local-dictations.ts";
import { compareLongHistory } from "../dev/bench/long-history.ts";
import { compareMeeting } from "../dev/bench/meetings.ts";
import {
  compareAtRest,
  compareFreshMemory,
  compareMemory,
  compareStarts,
  compareWhileRecording,
} from "../dev/bench/presence.ts";
import { compareQuestions } from "../dev/bench/questions.ts";
import { compareSentenceStream } from "../dev/bench/sentence-stream.ts";
import { formatTable, type Row } from "../dev/bench/table.ts";

const TEN_MINUTES_MS = 600_000;
const LONG_TEXT_TIMEOUT_MS = 60_000;
const SOUND_CARD_HELD_MS = 7000;
/** As long as the longest lost connection, so that no stretch of sound is like another. */
const SPOKEN_TEXT = `Early in the morning the baker opens his shop and puts the bread in the window.
  A tall woman with a red umbrella buys two rolls and asks about the weather on the coast.
  He tells her that the ferry was late because of the fog, and that the harbour was full of gulls.
  Later a boy on a bicycle brings the newspapers, drops three of them, and picks them up again.
  The school across the road rings its bell at eight, and for a moment the street is very loud.
  Then it is quiet, the dog under the table sleeps, and the clock above the oven ticks.
  At noon the mechanic comes for soup, complains about his knee, and pays with a handful of coins.
  When the lamps are lit the baker counts the money, sweeps the floor, and locks the green door.
  Nobody sees the cat that stays inside, eats the last piece of cheese, and waits for the mice.`;

const isQuick = process.argv.includes("--quick");
const counts = isQuick
  ? { dictations: 3, starts: 1, stretches: 3 }
  : { dictations: 50, starts: 50, stretches: 50 };
const meeting = isQuick
  ? {
      text: "Early in the morning the baker opens his shop.",
      startsAfterMs: 0,
      lastsTwoHours: false,
    }
  : { text: SPOKEN_TEXT, startsAfterMs: 60_000, lastsTwoHours: true };
const servicesMs = isQuick ? [1000] : [250, 1000, 3000];
const dropsMs = isQuick ? [1000] : [1000, 5000, 30_000];

async function dictateForLong(run: BenchRun): Promise<void> {
  // Recognising ten minutes of speech would take the stand-in service minutes of its own.
  run.cloud.script.answerNext({ transcript: "Ten minutes of speech." });
  await run.desktop.clearText();
  await holdKeys(run, TEN_MINUTES_MS);
  await run.waitForText(LONG_TEXT_TIMEOUT_MS);
}

async function compareMemoryAfterWork(run: BenchRun): Promise<Row[]> {
  const dictateOften = async () => {
    for (let i = 0; i < 200; i += 1) await dictateOnce(run);
  };
  const often = { what: "Memory after 200 short dictations", target: "+5 %" };
  const long = { what: "Memory after one of ten minutes" };
  return [
    await compareMemory(often, run, dictateOften),
    await compareMemory(long, run, () => dictateForLong(run)),
  ];
}

async function measure(run: BenchRun): Promise<Row[]> {
  const rows = await compareDictations(
    run,
    { transport: "realtime", microphone: "fresh" },
    counts.dictations,
  );
  rows.push(...(await compareQuestions(run, counts.dictations)));
  for (const serviceMs of servicesMs) rows.push(await compareSentenceStream(run, serviceMs));
  for (const dropMs of dropsMs) rows.push(await compareThroughDrop(run, dropMs));
  rows.push(...(await compareWhileRecording(run, counts.stretches)));
  const { isReady } = await switchTransport(run, "batch");
  // The browser holds the sound card for ten seconds after the last cue; settling takes the rest.
  const isCardFree = delay(SOUND_CARD_HELD_MS);
  rows.push(...(await compareStarts(run.desktop.env, counts.starts)));
  rows.push(await compareFreshMemory(run.desktop.env));
  await isCardFree;
  rows.push(...(await compareAtRest(run, counts.stretches)));
  await holdMicrophone(run);
  await isReady;
  const batch = { transport: "batch", microphone: "held" } as const;
  rows.push(...(await compareDictations(run, batch, counts.dictations)));
  if (!isQuick) rows.push(...(await compareMemoryAfterWork(run)));
  return [...rows, ...(await compareLongHistory(run, counts.starts))];
}

async function measureOnePerson(): Promise<Row[]> {
  const run = await startBenchRun(SPOKEN_TEXT);
  try {
    await dictateOnce(run);
    await delay(1000);
    return await measure(run);
  } finally {
    await run.stop();
  }
}

const rows = [
  ...(await measureOnePerson()),
  ...(await compareLocalDictations(SPOKEN_TEXT, counts.dictations)),
  ...(await compareMeeting({ ...meeting, count: counts.stretches })),
];
console.log(formatTable(rows));
console.log(`\nLoad of the machine: ${loadavg()[0]?.toFixed(1)}. Times hold for a quiet one.`);
console.log(
  "More: node_modules/.bin/node script/bench-history.ts (history), bench-audio.ts (resampler), bench-echo.ts (meetings)",
);
