import {
  closeSync,
  existsSync,
  mkdtempSync,
  openSync,
  rmSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type DevCloud, startDevCloud } from "../dev/cloud/server.ts";
import { type ModelDownloadService, startModelDownloads } from "../dev/models/download-service.ts";
import { layOutModel } from "../dev/models/lay-out-model.ts";
import type { HistoryListItem } from "../src/shared/history/history-records.ts";
import type { TranscriptionSettingsForm } from "../src/shared/settings/transcription-settings-form.ts";
import { type DictationRun, startDictation, untilPillRests } from "./harness/dictation.ts";
import { dictate, readShownPhases, speakSentences } from "./harness/spoken-dictation.ts";
import { type ShellOptions, waitFor } from "./harness/start-shell.ts";
import { startTovrin } from "./harness/start-tovrin.ts";

const SENTENCE = "the meeting starts at ten in the morning";
const MODEL_LOAD_MS = 1500;
const TOO_SHORT_MS = 100;
const NO_DOUBLE_TAP_MS = 600;
const MODEL_FILE = "tovrin-cleanup.gguf";
const MODEL_BYTES = 260_024_960;

const recording = speakSentences([SENTENCE]);
const home = mkdtempSync(join(tmpdir(), "tovrin-local-"));
const userData = join(home, ".config/Tovrin-Desktop-Dev");
let cloud: DevCloud;
let downloads: ModelDownloadService;
let options: ShellOptions;
let run: DictationRun;

beforeAll(async () => {
  const microphone = join(home, "microphone.wav");
  writeFileSync(microphone, recording.wav);
  for (const model of ["tovrin-asr-english", "tovrin-asr-multilingual"] as const) {
    layOutModel(userData, model);
  }
  cloud = await startDevCloud({ port: 0 });
  downloads = await startModelDownloads();
  options = {
    microphone: `${microphone}%noloop`,
    home,
    env: {
      ...downloads.env,
      TOVRIN_CLOUD_BASE_URL: cloud.baseUrl,
      STAND_IN_LOAD_MS: String(MODEL_LOAD_MS),
    },
  };
  run = await startDictation({ ...options, sentence: SENTENCE, cloud });
});
afterAll(async () => {
  // Fails when one of the helper programs outlives the application.
  await run?.tovrin.stop();
  await run?.stop();
  await downloads?.stop();
  await cloud?.stop();
  rmSync(home, { recursive: true, maxRetries: 5 });
});

const inMain = <Answer>(code: string) => run.tovrin.inPage<Answer>("main", code);

async function choose(form: TranscriptionSettingsForm): Promise<void> {
  const saved = await inMain(`api.saveAudioTranscriptionSettings(${JSON.stringify(form)})`);
  expect(saved).toMatchObject({ success: true });
}

/** A busy machine drops sound, and the recogniser then guesses. */
function expectSentence(text: string): void {
  const heard = text.toLowerCase().split(/\W+/);
  const missed = SENTENCE.split(" ").filter((word) => !heard.includes(word));
  expect(missed.length, text).toBeLessThanOrEqual(3);
}

async function dictateText(): Promise<string> {
  await run.desktop.clearText();
  await dictate(run, recording);
  const { text } = await run.waitForText();
  await waitFor("the pill to rest", async () => (await readShownPhases(run)).at(-1) === "idle");
  expectSentence(text);
  return text;
}

it("downloads a model, also over a connection that breaks", async () => {
  await inMain(`void (globalThis.progress = [],
    api.onLocalCleanupDownloadProgress((record) => progress.push(record)))`);
  downloads.cutNextAfter(MODEL_BYTES / 2);
  const answer = await inMain("api.downloadLocalCleanupModel()");
  expect(answer).toMatchObject({ success: true, state: "ready", pct: 100 });
  const [first, second] = downloads.received;
  expect(first).toMatchObject({ range: "" });
  expect(second).toEqual({ path: first?.path, range: expect.stringMatching(/^bytes=\d{7,}-$/) });

  const progress = await inMain<{ state: string; pct: number }[]>("progress");
  expect([...new Set(progress.map(({ state }) => state))]).toEqual([
    "downloading",
    "verifying",
    "installing",
    "ready",
  ]);
  expect(progress.length).toBeGreaterThan(10);
  expect(await inMain("api.checkLocalCleanupModel()")).toEqual({
    success: true,
    outcome: "healthy",
  });
});

it("hears the next dictation after one that was cancelled while its model was loading", async () => {
  await choose({ mode: "local", improveWritingStartMode: "raw" });
  await run.hold(TOO_SHORT_MS);
  await delay(NO_DOUBLE_TAP_MS);
  await dictateText();
});

it("writes what was said until the microphone was unplugged, and says that it is gone", async () => {
  await run.tovrin.inPage(
    "engine",
    `void (() => {
      const { mediaDevices } = navigator;
      const open = mediaDevices.getUserMedia.bind(mediaDevices);
      mediaDevices.getUserMedia = async (wanted) => {
        const stream = await open(wanted);
        [globalThis.microphone] = stream.getAudioTracks();
        return stream;
      };
    })()`,
  );
  // Chromium's recorder ends with its last track, before anybody hears of that.
  const unplug = "void (microphone.stop(), microphone.dispatchEvent(new Event('ended')))";
  await run.desktop.clearText();
  await dictate(run, recording, () => void run.tovrin.inPage("engine", unplug));
  // Half a sentence, in which the recogniser may guess.
  expect((await run.waitForText()).text.length).toBeLessThan(SENTENCE.length);
  const toast = "document.querySelector('.overlay-root').innerText";
  await waitFor("a word about it", async () =>
    (await run.tovrin.inPage<string>("overlay", toast)).includes("Microphone disconnected"),
  );
});

it("keeps what was said when the engine's page crashes in mid-sentence, and goes on", async () => {
  const { lines, shell, window } = run.tovrin;
  const { id } = await window("engine");
  const linesBefore = lines.length;
  await dictate(run, recording, () => void shell.crash(id));
  await waitFor("the hotkey to work again", () =>
    lines.slice(linesBefore).some((line) => line.includes('"stage":"hotkey-ready"')),
  );
  // With its sound: a recogniser that is behind has understood little.
  const [entry] = await inMain<HistoryListItem[]>("api.listHistory({}).then(({ items }) => items)");
  expect(entry).toMatchObject({ status: "error", hasAudio: true });
  await dictateText();
  const removal = await inMain("api.removeLocalTranscriptionModel('tovrin-asr-multilingual')");
  expect(removal).toMatchObject({ success: true, removed: true });
});

it("writes and tidies without the cloud what was said, and tells nobody", async () => {
  await cloud.stop();
  expect((await dictateText()).charAt(0)).toMatch(/[a-z]/);
  // Until then, a switch is meant for the dictation that is just ending.
  await untilPillRests(run);
  await inMain("api.invokeEngine('setOverlayImproveWritingEnabled', [true])");
  expect((await dictateText()).charAt(0)).toMatch(/[A-Z]/);
  expect(cloud.received.uploads).toEqual([]);
  expect(cloud.realtimeRequests()).toEqual([]);
});

it("does so after a start without the cloud, too", async () => {
  await run.tovrin.stop();
  const env = { ...options.env, ...run.desktop.env };
  run = { ...run, tovrin: startTovrin({ ...options, env }) };
  await run.tovrin.waitForLine('"stage":"hotkey-ready"');
  await run.tovrin.waitForLine(/local-realtime-warmup.*"ready"/);
  await dictateText();
  expect(cloud.received.uploads).toEqual([]);
});

it("finds a damaged model, and gives its room back", async () => {
  const folder = join(userData, "offline-models/tovrin-cleanup/v2");
  const file = openSync(join(folder, MODEL_FILE), "r+");
  writeSync(file, "damage", MODEL_BYTES / 2);
  closeSync(file);
  const check = await inMain("api.checkLocalCleanupModel()");
  expect(check).toMatchObject({ success: true, outcome: "repair-needed" });
  expect(await inMain("api.removeLocalCleanupModel()")).toMatchObject({ success: true });
  expect(existsSync(folder)).toBe(false);
});
