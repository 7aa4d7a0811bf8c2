import { setTimeout as delay } from "node:timers/promises";
import { speak } from "../../dev/cloud/spoken.ts";
import type { Pcm16Chunk } from "../../src/shared/audio/pcm-wav.ts";
import { encodePcmChunksToWavBytes } from "../../src/shared/audio/pcm-wav.ts";
import type { DictationRun } from "./dictation.ts";
import { waitFor } from "./start-shell.ts";

export const SAMPLE_RATE_HZ = 16_000;
const BYTES_PER_MS = (SAMPLE_RATE_HZ * 2) / 1000;
/** The recogniser takes a shorter pause for a part of the sentence. */
const BREATH_MS = 700;
/** The microphone plays from the moment it opens, and a busy machine may take a while to listen. */
const LEAD_IN_MS = 1500;
const KEYSTROKE_MS = 50;

export interface Recording {
  wav: Uint8Array;
  durationMs: number;
}

const silence = (durationMs: number) => new Uint8Array(durationMs * BYTES_PER_MS);

/** Pieces of 16 kHz PCM16 sound with a breath after each of them. */
export function joinWithBreaths(pieces: readonly Pcm16Chunk[]): Recording {
  const sound = [silence(LEAD_IN_MS), ...pieces.flatMap((piece) => [piece, silence(BREATH_MS)])];
  const wav = encodePcmChunksToWavBytes(sound, { sampleRate: SAMPLE_RATE_HZ });
  if (!wav) throw new Error("There is no sound in the recording.");
  return { wav, durationMs: wav.byteLength / BYTES_PER_MS };
}

export const speakSentences = (sentences: readonly string[]): Recording =>
  joinWithBreaths(sentences.map((sentence) => speak(sentence).pcm));

const WATCH_PILL = `(() => {
  const pill = document.querySelector(".overlay-root");
  globalThis.pillWatcher?.disconnect();
  globalThis.shownPhases = [];
  globalThis.pillWatcher = new MutationObserver(() => shownPhases.push(pill.dataset.phase));
  pillWatcher.observe(pill, { attributeFilter: ["data-phase"] });
})()`;

/** The phases that the pill has shown since the hotkey was last pressed. */
export const readShownPhases = ({ tovrin }: DictationRun) =>
  tovrin.inPage<string[]>("overlay", "globalThis.shownPhases ?? []");

const SHOWN_TRANSCRIPT = `document.querySelector(
  "[data-visible=true] .preview-content")?.textContent`;
/** More may be heard later, or the last word differently. */
const FIRST_LETTERS = 10;

/** Waits for the live transcript. Answers how it begins: a busy machine doesn't hear every word. */
export async function readLiveTranscript({ tovrin }: DictationRun): Promise<string> {
  const read = () => tovrin.inPage<string | undefined>("overlay-preview", SHOWN_TRANSCRIPT);
  return (await waitFor("the live transcript", read)).slice(0, FIRST_LETTERS);
}

async function untilPillListens(run: DictationRun): Promise<void> {
  await waitFor("the pill to show that it listens", async () =>
    (await readShownPhases(run)).includes("recording"),
  );
}

/** Asks the copilot hands-free: its chord starts, the hotkey stops. */
export async function askCopilot(run: DictationRun, { durationMs }: Recording): Promise<void> {
  const strike = async (...keys: string[]) => {
    await run.desktop.keyDown(...keys);
    await delay(KEYSTROKE_MS);
    await run.desktop.keyUp(...keys.toReversed());
  };
  await run.tovrin.inPage("overlay", WATCH_PILL);
  await strike("ctrl", "super", "c");
  await untilPillListens(run);
  await delay(durationMs);
  await strike("ctrl", "super");
}

/** Holds the hotkey until the microphone has played the recording; answers when it was let go. */
export async function dictate(
  run: DictationRun,
  { durationMs }: Recording,
  inTheMiddle: () => void = () => {},
): Promise<number> {
  // A busy machine may have had to load the page a second time.
  await waitFor("the pill's page", () =>
    run.tovrin.inPage<boolean>("overlay", `document.querySelector(".overlay-root") !== null`),
  );
  await run.tovrin.inPage("overlay", WATCH_PILL);
  await run.press();
  await untilPillListens(run);
  await delay(durationMs / 2);
  inTheMiddle();
  await delay(durationMs / 2);
  await run.release();
  return Date.now();
}
