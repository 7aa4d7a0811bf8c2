/*
 * Drives a running app through dictations against a scripted cloud and turns the clock readings
 * into table rows. `startBenchRun` has to come first: it puts watchers into the overlay and engine
 * pages, which leave their readings on `globalThis` for `holdKeys`, `readHeard` and `dictateOnce`
 * to fetch. One pass holds the keys, waits for the text and then compares the sound that was heard
 * with the file. The passes run strictly one after another, because they share one keyboard, one
 * text field and those globals.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { type DictationRun, startDictation } from "../../tests/harness/dictation.ts";
import type { ShellOptions } from "../../tests/harness/start-shell.ts";
import { speak } from "../cloud/spoken.ts";
import { measureLostStartMs } from "./alignment.ts";
import { samplesOf } from "./samples.ts";
import type { Row } from "./table.ts";

/** The fastest streaming services' median, from the end of speech to the finished text. */
const SERVICE_MS = 221;
/** A recording under a second counts as a mistake. */
const SPOKEN_MS = 1100;
/**
 * Waited after the readings are taken, so it lengthens a pass without entering its times.
 */
const REST_MS = 350;
const SESSION_REPLACED_MS = 5500;
const WORDS = "Good morning.";

/** Notes in the pages themselves when the pill is drawn and what the recorder hears. */
const WATCH_PILL = `(() => {
  const root = document.querySelector(".overlay-root");
  let isSession = false;
  new MutationObserver(() => {
    const wasSession = isSession;
    isSession = root.dataset.phase !== "idle";
    if (wasSession || !isSession) return;
    // A message posted from a frame's callback arrives once that frame has been drawn.
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => { globalThis.pillPaintedAtMs = Date.now(); };
    requestAnimationFrame(() => port2.postMessage(0));
  }).observe(root, { attributeFilter: ["data-phase"] });
})()`;
/**
 * Has to be in the page before the recorder builds its node, since a node built earlier keeps the
 * old class. Each node fills its own list, published with its first chunk, so the globals point at
 * the latest recording. A chunk arrives when its sound is already over, so its length is taken off
 * the clock: 3200 bytes at 16,000 Hz are 1600 samples, and the first of them was heard 100 ms ago.
 */
const WATCH_RECORDER = `(() => {
  const Node = AudioWorkletNode;
  globalThis.AudioWorkletNode = class extends Node {
    constructor(context, ...rest) {
      super(context, ...rest);
      const chunks = [];
      this.port.addEventListener("message", ({ data }) => {
        if (data.type !== "chunk") return;
        if (chunks.length === 0) {
          const durationMs = (data.audio.byteLength / 2 / context.sampleRate) * 1000;
          globalThis.heardChunks = chunks;
          globalThis.sampled?.resolve(Date.now() - durationMs);
        }
        chunks.push(new Uint8Array(data.audio.slice(0)));
      });
    }
  };
})()`;
/**
 * Needed before each press: a promise that is already settled would hand back the previous
 * recording's time. `void` drops the value, an object with functions in it.
 */
const FORGET_SAMPLES = "void (globalThis.sampled = Promise.withResolvers())";
/**
 * It doesn't matter if the sample comes before this is asked: the settled promise still gives the
 * time noted then.
 */
const WAIT_FOR_SAMPLES = "globalThis.sampled.promise";
/** What the recorder heard last, whole. */
const READ_HEARD = `(async () => {
  const url = await new Promise((resolve) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result);
    reader.readAsDataURL(new Blob(globalThis.heardChunks));
  });
  return url.slice(url.indexOf(",") + 1);
})()`;
/** How long the browser takes by itself, with nobody else waiting. */
const OPEN_MICROPHONE = `(async () => {
  const startedAtMs = performance.now();
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  const openedMs = performance.now() - startedAtMs;
  for (const track of stream.getTracks()) track.stop();
  return openedMs;
})()`;

export interface BenchRun extends DictationRun {
  /** What the microphone plays, from its start at each recording. */
  readonly played: Int16Array;
}

/** `text` is spoken over and over; each time that the microphone is opened, from its start. */
export async function startBenchRun(text: string, options: ShellOptions = {}): Promise<BenchRun> {
  const folder = mkdtempSync(join(tmpdir(), "tovrin-bench-"));
  const microphone = join(folder, "microphone.wav");
  const { wav, pcm } = speak(text);
  writeFileSync(microphone, wav);
  // The options come last, so a microphone named there wins over the file written here.
  const run = await startDictation({ microphone, ...options });
  await run.tovrin.inPage("overlay", WATCH_PILL);
  await run.tovrin.inPage("engine", WATCH_RECORDER);
  return {
    ...run,
    played: samplesOf(pcm),
    // Replaces the `stop` that was spread in above. The app ends first, because it plays its
    // microphone from this folder.
    async stop() {
      await run.stop();
      rmSync(folder, { recursive: true });
    },
  };
}

/**
 * The sound leaves the page as base64 text and is decoded here. It is the recording of the latest
 * node, so read it before the next one begins.
 */
export async function readHeard(run: BenchRun): Promise<Int16Array> {
  return samplesOf(Buffer.from(await run.tovrin.inPage<string>("engine", READ_HEARD), "base64"));
}

/**
 * All in milliseconds. The first three are differences of clock readings; `lostStart` comes from
 * comparing sound, so a recording that matches the file 800 samples further on gives 50.
 */
interface Times {
  stopToText: number;
  pressToPill: number;
  pressToSample: number;
  lostStart: number;
}

/** Holds the keys for so long after the first sample was heard. */
export async function holdKeys(run: BenchRun, spokenMs: number) {
  await run.tovrin.inPage("engine", FORGET_SAMPLES);
  // Both clocks are read before the keys move, so the time that the key events themselves take is
  // counted.
  const pressedAtMs = Date.now();
  await run.press();
  const sampledAtMs = await run.tovrin.inPage<number>("engine", WAIT_FOR_SAMPLES);
  await delay(spokenMs);
  const releasedAtMs = Date.now();
  await run.release();
  return { pressedAtMs, sampledAtMs, releasedAtMs };
}

export async function dictateOnce(run: BenchRun): Promise<Times> {
  // The answer has to be queued before the keys go down, as the service may be asked at any moment
  // after that.
  run.cloud.script.answerNext({ delayMs: SERVICE_MS, transcript: WORDS });
  await run.desktop.clearText();
  const { pressedAtMs, sampledAtMs, releasedAtMs } = await holdKeys(run, SPOKEN_MS);
  const { changedAtMs } = await run.waitForText();
  const paintedAtMs = await run.tovrin.inPage<number>("overlay", "globalThis.pillPaintedAtMs");
  const heard = await readHeard(run);
  await delay(REST_MS);
  return {
    stopToText: changedAtMs - releasedAtMs,
    pressToPill: paintedAtMs - pressedAtMs,
    pressToSample: sampledAtMs - pressedAtMs,
    lostStart: measureLostStartMs(heard, run.played),
  };
}

/** The same text, pasted by hand. */
export async function pasteByHand(run: BenchRun): Promise<number> {
  // Puts nothing on the clipboard itself, so a dictation has to come before it, as in both
  // comparisons.
  await run.desktop.clearText();
  const pressedAtMs = Date.now();
  await run.desktop.keyDown("ctrl", "v");
  await run.desktop.keyUp("v", "ctrl");
  return (await run.waitForText()).changedAtMs - pressedAtMs;
}

export async function typeLetter(run: DictationRun): Promise<number> {
  await run.desktop.clearText();
  const pressedAtMs = Date.now();
  await run.desktop.keyDown("a");
  await run.desktop.keyUp("a");
  return (await run.waitForText()).changedAtMs - pressedAtMs;
}

/**
 * Starts a measurement only when the one before has ended. A failure ends the series and its
 * values are lost; a count of 0 gives an empty list.
 */
export async function repeat<Value>(
  count: number,
  measure: () => Promise<Value>,
): Promise<Value[]> {
  const values: Value[] = [];
  for (let i = 0; i < count; i += 1) values.push(await measure());
  return values;
}

type Transport = "realtime" | "batch";

/** Answers when the next dictation uses it: one uses up the session for the old one, and waits. */
export async function switchTransport(
  run: BenchRun,
  transport: Transport,
): Promise<{ isReady: Promise<void> }> {
  run.cloud.script.transport = transport;
  await dictateOnce(run);
  // Wrapped in an object because an async function that returns a bare promise waits for it too.
  // Like this the caller gets control back at once and can use the time.
  return { isReady: delay(SESSION_REPLACED_MS) };
}

export async function holdMicrophone(run: BenchRun): Promise<void> {
  const change = { app: { microphone: { permissionMode: "continuous" } } };
  await run.tovrin.inPage("main", `api.saveConfig(${JSON.stringify(change)})`);
}

/**
 * `transport` and `microphone` only name the rows and decide on the last one. The caller has to
 * have switched the app to them before.
 */
export async function compareDictations(
  run: BenchRun,
  { transport, microphone }: { transport: Transport; microphone: "fresh" | "held" },
  count: number,
): Promise<Row[]> {
  const times = await repeat(count, () => dictateOnce(run));
  const pasted = await repeat(count, () => pasteByHand(run));
  const typed = await repeat(count, () => typeLetter(run));
  const opened = await repeat(count, () => run.tovrin.inPage<number>("engine", OPEN_MICROPHONE));
  const pick = (name: keyof Times) => times.map((time) => time[name]);
  const unit = "ms";
  const rows: Row[] = [
    { what: `Stop to text, ${transport}`, unit, values: pick("stopToText"), target: "270 / 300" },
    {
      what: "  without the service",
      unit,
      values: pick("stopToText").map((time) => time - SERVICE_MS),
      target: "50",
      against: "Ctrl+V by hand",
      againstValues: pasted,
    },
    {
      what: "Press to pill",
      unit,
      values: pick("pressToPill"),
      target: "50",
      against: "a typed letter appears",
      againstValues: typed,
    },
    {
      what: `Press to first sample, ${microphone} microphone`,
      unit,
      values: pick("pressToSample"),
      target: "150",
      against: "the browser opens a microphone",
      againstValues: opened,
    },
  ];
  // The lost start is measured against the beginning of the file, which plays afresh only when the
  // microphone is opened for the recording.
  if (microphone === "held") return rows;
  const what = "First syllable lost";
  return [...rows, { what, unit, values: pick("lostStart"), target: "0" }];
}
