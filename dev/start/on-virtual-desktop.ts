import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { errorMessage } from "../../src/shared/errors/error-message.ts";
import { type DictationRun, startDictation } from "../../tests/harness/dictation.ts";
import {
  askCopilot,
  dictate,
  joinWithBreaths,
  type Recording,
  readShownPhases,
  SAMPLE_RATE_HZ,
  speakSentences,
} from "../../tests/harness/spoken-dictation.ts";
import { waitFor } from "../../tests/harness/start-shell.ts";
import {
  clearPictures,
  listPictures,
  photograph,
  photographDesktop,
  photographMainWindow,
  photographPill,
} from "./pictures.ts";

const SAMPLE = [
  "the meeting starts at ten in the morning",
  "and the weather will be nice",
  "so we can walk to the station",
];
/** The service stands next door here. This is what the fastest real ones take to answer. */
const SERVICE_MS = 221;
// The microphone's first sound costs a word at times: "what" in front was heard as "blood".
const QUESTION = "tell me what is on my screen";
const PREVIEW_POLL_MS = 100;
const ANSWER_PAUSE_MS = 500;
/** A long recording on a slow machine. */
const ANSWER_TIMEOUT_MS = 60_000;

const say = (text: string) => console.log(`[start] ${text}`);
const seconds = (milliseconds: number) => `${(milliseconds / 1000).toFixed(1)} s`;

function readRecording(file: string): Recording {
  const format = ["-f", "s16le", "-ar", String(SAMPLE_RATE_HZ), "-ac", "1", "pipe:1"];
  const { status, stdout } = spawnSync("ffmpeg", ["-v", "error", "-i", file, ...format], {
    maxBuffer: 1 << 30,
    stdio: ["ignore", "pipe", "inherit"],
  });
  if (status === 0) return joinWithBreaths([new Uint8Array(stdout)]);
  say(`FFmpeg finds no sound in ${file}.`);
  process.exit(1);
}

const PREVIEW_TEXT = `(document.querySelector(
  "[data-visible=true] .preview-content")?.textContent ?? "")`;

/** Prints what the live preview shows, as it changes, until the dictation is over. */
async function printPreview(run: DictationRun, isOver: AbortSignal): Promise<void> {
  const startedAtMs = Date.now();
  for (let shown = ""; !isOver.aborted; await delay(PREVIEW_POLL_MS)) {
    // A busy machine may paint the preview too late, and it is then loaded again.
    const text = await run.tovrin.inPage<string>("overlay-preview", PREVIEW_TEXT).catch(() => "");
    if (text === "" || text === shown) continue;
    say(`  after ${seconds(Date.now() - startedAtMs)} the live preview shows: ${text}`);
    if (shown === "") await photograph(run, "overlay-preview", "live-preview");
    shown = text;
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
  const { cloud } = run;
  cloud.script.answerNext({ delayMs: SERVICE_MS });
  say("Ctrl+Super is held down.");
  const releasedAtMs = await dictate(run, recording);
  say("Ctrl+Super is let go.");
  const { text, changedAtMs } = await waitForOutcome(run);
  const tookMs = changedAtMs - releasedAtMs;
  say(`${tookMs} ms later, ${SERVICE_MS} of them the service's, this stands in another program:`);
  console.log(`\n  ${text}\n`);
  await photographDesktop(run);
}

async function showDictation(run: DictationRun, recording: Recording): Promise<void> {
  const over = new AbortController();
  await Promise.all([
    playDictation(run, recording).finally(() => over.abort()),
    printPreview(run, over.signal),
    photographPill(run, recording.durationMs + ANSWER_TIMEOUT_MS),
  ]);
}

/** The question stands there first; empty until the answer has begun below it. */
const CONVERSATION = `document.querySelector("[data-turn^=assistant]")?.innerText.trim()
  ? document.querySelector("[role=log]").innerText
  : ""`;

/** Once it has stopped growing. */
async function waitForAnswer({ tovrin }: DictationRun): Promise<string> {
  let shown = "";
  const hasEnded = async () => {
    const before = shown;
    await delay(ANSWER_PAUSE_MS);
    shown = await tovrin.inPage<string>("copilot-panel", CONVERSATION);
    return shown !== "" && shown === before;
  };
  await waitFor("an answer", hasEnded, ANSWER_TIMEOUT_MS);
  return shown;
}

async function showQuestion(run: DictationRun, question: Recording): Promise<void> {
  say("Ctrl+Super+C is pressed, and the synthetic voice asks the copilot about that program.");
  await askCopilot(run, question);
  const answer = await waitForAnswer(run);
  console.log(`\n  ${answer.replaceAll(/\n+/g, "\n  ")}\n`);
  await photograph(run, "copilot-panel", "copilot-panel");
}

// Whoever reads along may stop doing so; what was started must end all the same.
process.stdout.on("error", () => {});

const [file] = process.argv.slice(2);
const recording = file ? readRecording(file) : speakSentences(SAMPLE);
const folder = mkdtempSync(join(tmpdir(), "tovrin-sample-"));
const microphone = join(folder, "microphone.wav");
writeFileSync(microphone, recording.wav);
clearPictures();
// Only there does Tovrin know the other programs' windows.
const run = await startDictation({ platform: "win32", microphone: `${microphone}%noloop` });
try {
  say(file ? `The microphone plays ${file}.` : `A synthetic voice says: ${SAMPLE.join(", ")}.`);
  await showDictation(run, recording);
  const question = speakSentences([QUESTION]);
  writeFileSync(microphone, question.wav);
  await showQuestion(run, question);
  await photographMainWindow(run);
  say(`Pictures are in ${listPictures()}`);
} catch (error) {
  say(`It ends here: ${errorMessage(error)}`);
  process.exitCode = 1;
} finally {
  await run.stop();
  rmSync(folder, { recursive: true });
}
