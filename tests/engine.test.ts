import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { HistoryListItem } from "../src/shared/history/history-records.ts";
import { type DictationRun, startDictation } from "./harness/dictation.ts";
import { waitFor } from "./harness/start-shell.ts";

// One application for all cases: each leaves it as ready as it found it.

const SENTENCE = "the meeting starts at ten in the morning";
const SPOKEN_MS = 2600;
const HOTKEY = ["ctrl", "super"];

/** What the main page is told of the engine: each state once. */
const WATCH_ENGINE = `(() => {
  const engine = {};
  globalThis.states = [];
  api.onEngineStateChanged((patch) => {
    Object.assign(engine, patch);
    if (!engine.dictation) return;
    const { isProcessing, isRecording, currentMode } = engine.recording ?? {};
    const phase = isRecording ? "recording " + currentMode : isProcessing ? "processing" : "idle";
    const state = phase + ": " + engine.dictation.statusText;
    if (states.at(-1) !== state) states.push(state);
  });
})()`;

const WATCH_TOASTS = `(() => {
  globalThis.toasts = [];
  api.onIndicatorState(({ phase, overlay }) => {
    const toast = phase === "toast" && overlay.toast.title + ": " + overlay.toast.message;
    if (toast && toasts.at(-1) !== toast) toasts.push(toast);
  });
})()`;

const WATCH_SOUND = `(() => {
  globalThis.sounds = [];
  globalThis.tracks = [];
  const { play } = HTMLMediaElement.prototype;
  HTMLMediaElement.prototype.play = function () {
    sounds.push(this.src.replace(/.*\\/|\\.wav/g, ""));
    return play.call(this);
  };
  const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    const stream = await open(wanted);
    for (const track of stream.getAudioTracks()) {
      if (globalThis.isMuted) {
        track.enabled = false;
        // It would count no sound as delivered, like a headset that still connects. A muted microphone does.
        Object.defineProperty(track, "stats", {});
      }
      tracks.push(track);
    }
    return stream;
  };
})()`;

let run: DictationRun;
beforeAll(async () => {
  run = await startDictation({ sentence: SENTENCE });
  const { tovrin } = run;
  const asSpoken = { modes: { transcription: { improveWriting: { startMode: "raw" } } } };
  await tovrin.inPage("main", `api.saveConfig(${JSON.stringify(asSpoken)})`);
  await tovrin.inPage("main", "api.setOverlayTranscriptionImproveEnabled(false)");
  await tovrin.inPage("main", WATCH_ENGINE);
  await tovrin.inPage("overlay", WATCH_TOASTS);
  await tovrin.inPage("engine", WATCH_SOUND);
});
afterAll(() => run?.stop());

interface Outcome {
  states: string[];
  toasts: string[];
  sounds: string[];
  isListening: boolean;
  text: string;
  entry: Partial<HistoryListItem> | null;
}

const readStates = () => run.tovrin.inPage<string[]>("main", "states");
const readHistory = async () =>
  (await run.tovrin.inPage<{ items: HistoryListItem[] }>("main", "api.listHistory({})")).items;

async function startWatching(): Promise<() => Promise<Outcome>> {
  const { desktop, tovrin } = run;
  await desktop.clearText();
  await tovrin.inPage("main", "void (states.length = 0)");
  await tovrin.inPage("overlay", "void (toasts.length = 0)");
  await tovrin.inPage("engine", "void (sounds.length = 0)");
  const known = (await readHistory()).map(({ id }) => id);
  return async () => {
    const [entry] = (await readHistory()).filter(({ id }) => !known.includes(id));
    const { mode, status, finalText, errorMessage, hasAudio } = entry ?? {};
    return {
      states: await readStates(),
      toasts: await tovrin.inPage("overlay", "toasts"),
      sounds: await tovrin.inPage("engine", "sounds"),
      isListening: await tovrin.inPage(
        "engine",
        "tracks.some(({ readyState }) => readyState === 'live')",
      ),
      text: (await desktop.readText()).text,
      entry: entry ? { mode, status, finalText, errorMessage, hasAudio } : null,
    } as Outcome;
  };
}

const untilRecording = () =>
  waitFor("the recording", async () => (await readStates()).at(-1)?.startsWith("recording"));

async function tap(...keys: string[]): Promise<void> {
  await run.desktop.keyDown(...keys);
  await run.desktop.keyUp(...keys);
}

async function speakHolding(meanwhile = async () => {}): Promise<void> {
  await run.press();
  await untilRecording();
  await meanwhile();
  await delay(SPOKEN_MS);
  await run.release();
}

async function speakHandsFree(): Promise<void> {
  await untilRecording();
  await delay(SPOKEN_MS);
  await tap(...HOTKEY);
}

async function doubleTap(): Promise<void> {
  await tap(...HOTKEY);
  await tap(...HOTKEY);
  await speakHandsFree();
}

async function pressWithSpace(): Promise<void> {
  await run.press();
  await tap("space");
  await run.release();
  await speakHandsFree();
}

const escapeTwice = () =>
  speakHolding(async () => {
    await tap("Escape");
    await tap("Escape");
  });

const loseMicrophone = () =>
  speakHolding(async () => {
    await delay(SPOKEN_MS);
    await run.tovrin.inPage("engine", "tracks.at(-1).dispatchEvent(new Event('ended')) && null");
  });

async function muted(speak: () => Promise<unknown>): Promise<void> {
  await run.tovrin.inPage("engine", "void (globalThis.isMuted = true)");
  await speak();
  await run.tovrin.inPage("engine", "void (globalThis.isMuted = false)");
}

async function doubleTapAndSpeak(): Promise<void> {
  await tap(...HOTKEY);
  await speakHolding();
  await tap(...HOTKEY);
}

async function chooseAnotherHotkey(): Promise<void> {
  const save = (baseAssistantHotkey: string) => {
    const hotkeys = { baseAssistantHotkey, dictationLatchKey: "Space", copilotLatchKey: "C" };
    return run.tovrin.inPage("main", `api.saveHotkeys(${JSON.stringify(hotkeys)})`);
  };
  await speakHolding(async () => void (await save("Ctrl+Alt")));
  await save("Ctrl+Meta");
}

const said = (mode: string, finalText: string) => ({
  text: finalText,
  entry: { mode, status: "success", finalText, errorMessage: "", hasAudio: true },
});
const AS_SPOKEN = said("transcription", SENTENCE);
const AS_WRITTEN = said("dictation", "The meeting starts at ten in the morning.");
const NOTHING = { text: "", entry: null };
const UNHEARD = {
  text: "",
  entry: {
    mode: "transcription",
    status: "error",
    finalText: "",
    errorMessage: "No voice detected.",
    hasAudio: true,
  },
};

const RECORDING = ["idle: Starting...", "recording transcription: Recording..."];
const PROCESSED = [...RECORDING, "processing: Transcribing...", "idle: Idle"];
const CANCELED = [...RECORDING, "recording transcription: Canceling...", "idle: Idle"];
const REWRITTEN = [
  ...RECORDING,
  "recording dictation: Recording...",
  "processing: Transcribing...",
  "idle: Idle",
];

it.each([
  ["a hold", () => speakHolding(), PROCESSED, "start end", [], AS_SPOKEN],
  ["a double tap", doubleTap, PROCESSED, "start latch end", [], AS_SPOKEN],
  [
    "a double tap held while speaking",
    doubleTapAndSpeak,
    PROCESSED,
    "start latch end",
    [],
    AS_SPOKEN,
  ],
  ["the chord with Space", pressWithSpace, PROCESSED, "start latch end", [], AS_SPOKEN],
  ["a double Escape", escapeTwice, CANCELED, "start cancel", [], NOTHING],
  [
    "a slip of the key",
    () => muted(() => run.hold(400)),
    PROCESSED,
    "start cancel",
    ["Recording canceled: Recording was too short."],
    NOTHING,
  ],
  [
    "silence",
    () => muted(speakHolding),
    PROCESSED,
    "start cancel",
    ["Recording canceled: No voice detected."],
    UNHEARD,
  ],
  [
    "a lost microphone",
    loseMicrophone,
    PROCESSED,
    // At once, for whoever speaks on, and with the half text.
    "start cancel cancel",
    ["Microphone disconnected: Microphone capture stopped unexpectedly."],
    AS_SPOKEN,
  ],
  [
    "a hold under which another hotkey is chosen",
    chooseAnotherHotkey,
    PROCESSED,
    "start end",
    [],
    AS_SPOKEN,
  ],
  [
    "a rewrite asked for on the way",
    () => speakHolding(() => tap("grave")),
    REWRITTEN,
    "start end",
    [],
    AS_WRITTEN,
  ],
])("ends %s as it should", async (_name, act, states, sounds, toasts, { text, entry }) => {
  if (text) run.cloud.script.answerNext({ transcript: SENTENCE });
  const readOutcome = await startWatching();
  await act();
  await expect.poll(readOutcome, { timeout: 20_000 }).toEqual({
    states,
    toasts,
    sounds: sounds.split(" "),
    isListening: false,
    text,
    entry,
  });
});

it("writes a failed dictation when the user tries again from its toast", async () => {
  const { cloud, tovrin } = run;
  const busy = { code: "provider_error", message: "The recogniser is busy." };
  // Over the live connection, and again to the upload that follows.
  cloud.script.answerNext({ error: busy });
  cloud.script.answerNext({ error: busy });
  cloud.script.answerNext({ transcript: SENTENCE });
  const readOutcome = await startWatching();
  await speakHolding();
  await waitFor("the toast", async () => (await readOutcome()).toasts.length > 0);
  expect(await readOutcome()).toMatchObject({
    text: "",
    entry: { status: "error", hasAudio: true },
    toasts: ["Tovrin's cloud has a problem: Try again in a moment."],
  });
  const { id } = await tovrin.window("overlay");
  await tovrin.shell.click(id, "button[data-overlay-action=toast_click]");
  await expect.poll(readOutcome, { timeout: 20_000 }).toMatchObject(AS_SPOKEN);
});
