import { setTimeout as delay } from "node:timers/promises";
import { type BenchRun, holdKeys } from "./dictations.ts";
import type { Row } from "./table.ts";

const SENTENCES = 10;
const WORDS_PER_SENTENCE = 8;
const SPOKEN_MS = 1100;
/** Between letting go and pressing again, in turn. */
const PAUSES_MS = [50, 400, 120, 250, 80];
const LAST_TEXT_MS = 5000;

const sentence = (number: number): string =>
  Array.from({ length: WORDS_PER_SENTENCE }, (_, word) => `s${number}w${word}`).join(" ");

/** Words that stand where they belong: behind all that were spoken before them. */
function countInOrder(text: string): number {
  const wanted = Array.from({ length: SENTENCES }, (_, i) => sentence(i))
    .join(" ")
    .split(" ");
  let position = 0;
  for (const word of text.match(/s\dw\d/g) ?? []) {
    const found = wanted.indexOf(word);
    if (found >= position) position = found + 1;
    else return 0;
  }
  return new Set(text.match(/s\dw\d/g)).size;
}

/** Somebody lets go and presses again at once, while the service takes its time. */
export async function compareSentenceStream(run: BenchRun, serviceMs: number): Promise<Row> {
  await run.desktop.clearText();
  for (let i = 0; i < SENTENCES; i += 1) {
    const text = sentence(i);
    run.cloud.script.answerNext({ transcript: text, content: text, delayMs: serviceMs });
  }
  for (let i = 0; i < SENTENCES; i += 1) {
    await holdKeys(run, SPOKEN_MS);
    await delay(PAUSES_MS[i % PAUSES_MS.length]);
  }
  await delay(serviceMs + LAST_TEXT_MS);
  const { text } = await run.desktop.readText();
  return {
    what: `Ten sentences in a row, service ${serviceMs / 1000} s: words written in order`,
    unit: "words",
    values: [countInOrder(text)],
    target: String(SENTENCES * WORDS_PER_SENTENCE),
  };
}
