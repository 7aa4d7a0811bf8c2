import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { errorMessage } from "../../src/shared/errors/error-message.ts";
import { type DictationRun, startDictation } from "../../tests/harness/dictation.ts";
import {
  dictate,
  joinWithBreaths,
  type Recording,
  readShownPhases,
  SAMPLE_RATE_HZ,
  speakSentences,
} from "../../tests/harness/spoken-dictation.ts";
import { waitFor } from "../../tests/harness/start-shell.ts";

const SAMPLE = [
  "the meeting starts at ten in the morning",
  "and the weather will be nice",
  "so we can walk to the station",
];
/** The service stands next door here. This is what the fastest real ones take to answer. */
const SERVICE_MS = 221;
const PICTURES = join(import.meta.dirname, "../../out/screenshots");
const PREVIEW_POLL_MS = 100;
const INTO_SPEECH_MS = 2300;
/** A long recording on a slow machine. */
const ANSWER_TIMEOUT_MS = 60_000;

const say = (text: string) => console.log(`[start] ${text}`);
const seconds = (milliseconds: number) => `${(milliseconds / 1000).toFixed(1)} s`;

function readRecording(file: string): Recording {
  const format = ["-f", "s16le", "-ar", String(SAMPLE_RATE_HZ), "-ac", "1", "pipe:1"];
  const sound = execFileSync("ffmpeg", ["-v", "error", "-i", file, ...format], {
    maxBuffer: 1 << 30,
    stdio: ["ignore", "pipe", "inherit"],
  });
  return joinWithBreaths([new Uint8Array(sound)]);
}

const PREVIEW_TEXT = `(document.querySelector(
  "[data-visible=true] .preview-content")?.textContent ?? "")`;

/** Prints what the live preview shows, as it changes, until the dictation is over. */
async function printPreview({ tovrin }: DictationRun, isOver: AbortSignal): Promise<void> {
  const startedAtMs = Date.now();
  for (let shown = ""; !isOver.aborted; await delay(PREVIEW_POLL_MS)) {
    // A busy machine may paint the preview too late, and it is then loaded again.
    const text = await tovrin.inPage<string>("overlay-preview", PREVIEW_TEXT).catch(() => "");
    if (text === "" || text === shown) continue;
    say(`  after ${seconds(Date.now() - startedAtMs)} the live preview shows: ${text}`);
    if (shown === "")
      await tovrin.screenshot("overlay-preview", join(PICTURES, "live-preview.png"));
    shown = text;
  }
}

const SETTLED = `Promise.all(document.getAnimations()
  .filter(({ effect }) => Number.isFinite(effect.getComputedTiming().endTime))
  .map(({ finished }) => finished.catch(() => {}))).then(() => {})`;

/** Some phases pass too quickly for a picture, and are left out rather than shown wrong. */
async function photographPill(run: DictationRun, { durationMs }: Recording): Promise<void> {
  const { tovrin } = run;
  for (const phase of ["starting", "recording", "processing", "idle"]) {
    const hasCome = async () => (await readShownPhases(run)).includes(phase);
    await waitFor(`the pill's phase "${phase}"`, hasCome, durationMs + ANSWER_TIMEOUT_MS);
    if (phase === "recording") await delay(INTO_SPEECH_MS);
    await tovrin.inPage("overlay", SETTLED);
    const file = join(PICTURES, `pill-${phase}.png`);
    await tovrin.screenshot("overlay", file);
    if ((await readShownPhases(run)).at(-1) !== phase) rmSync(file);
  }
}

async function waitForOutcome(run: DictationRun): Promise<{ text: string; changedAtMs: number }> {
  const look = async () => {
    const field = await run.desktop.readText();
    if (field.text !== "") return field;
    if (!(await readShownPhases(run)).includes("toast")) return false;
    throw new Error(await run.tovrin.inPage("overlay", "document.body.innerText"));
  };
  return waitFor("text in the other program", look, ANSWER_TIMEOUT_MS);
}

async function playDictation(run: DictationRun, recording: Recording): Promise<void> {
  const { cloud, desktop, tovrin } = run;
  cloud.script.answerNext({ delayMs: SERVICE_MS });
  say("Ctrl+Super is held down.");
  const releasedAtMs = await dictate(run, recording);
  say("Ctrl+Super is let go.");
  const { text, changedAtMs } = await waitForOutcome(run);
  const tookMs = changedAtMs - releasedAtMs;
  say(`${tookMs} ms later, ${SERVICE_MS} of them the service's, this stands in another program:`);
  console.log(`\n  ${text}\n`);
  await desktop.screenshot(join(PICTURES, "desktop.png"));
  await tovrin.screenshot("main", join(PICTURES, "main-window.png"));
}

async function showDictation(run: DictationRun, recording: Recording): Promise<void> {
  const over = new AbortController();
  await Promise.all([
    playDictation(run, recording).finally(() => over.abort()),
    printPreview(run, over.signal),
    photographPill(run, recording),
  ]);
  say(`Screenshots are in ${PICTURES}: ${readdirSync(PICTURES).join(", ")}`);
}

// Whoever reads along may stop doing so; what was started must end all the same.
process.stdout.on("error", () => {});

const [file] = process.argv.slice(2);
const recording = file ? readRecording(file) : speakSentences(SAMPLE);
const folder = mkdtempSync(join(tmpdir(), "tovrin-sample-"));
const microphone = join(folder, "microphone.wav");
writeFileSync(microphone, recording.wav);
rmSync(PICTURES, { recursive: true, force: true });
mkdirSync(PICTURES, { recursive: true });
const run = await startDictation({ microphone: `${microphone}%noloop` });
try {
  say(file ? `The microphone plays ${file}.` : `A synthetic voice says: ${SAMPLE.join(", ")}.`);
  await showDictation(run, recording);
} catch (error) {
  say(`Nothing was written: ${errorMessage(error)}`);
  process.exitCode = 1;
} finally {
  await run.stop();
  rmSync(folder, { recursive: true });
}
