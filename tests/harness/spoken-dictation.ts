import { setTimeout as delay } from "node:timers/promises";
import { speak } from "../../dev/cloud/spoken.ts";
import type { Pcm16Chunk } from "../../src/shared/audio/pcm-recorder.ts";
import { encodePcmChunksToWavBytes } from "../../src/shared/audio/pcm-wav.ts";
import type { DictationRun } from "./dictation.ts";
import { waitFor } from "./start-shell.ts";

export const SAMPLE_RATE_HZ = 16_000;
const BYTES_PER_MS = (SAMPLE_RATE_HZ * 2) / 1000;
/** Before the first word: a busy machine may need it to open the microphone. */
const BREATH_MS = 700;

export interface Recording {
  wav: Uint8Array;
  durationMs: number;
}

/** Pieces of 16 kHz PCM16 sound with a breath before each of them and at the end. */
export function joinWithBreaths(pieces: readonly Pcm16Chunk[]): Recording {
  const breath = new Uint8Array(BREATH_MS * BYTES_PER_MS);
  const sound = [breath, ...pieces.flatMap((piece) => [piece, breath])];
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
  await waitFor("the pill to show that it listens", async () =>
    (await readShownPhases(run)).includes("recording"),
  );
  await delay(durationMs / 2);
  inTheMiddle();
  await delay(durationMs / 2);
  await run.release();
  return Date.now();
}
