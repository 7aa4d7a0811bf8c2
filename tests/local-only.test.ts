import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { type DevCloud, startDevCloud } from "../dev/cloud/server.ts";
import { type ModelDownloadService, startModelDownloads } from "../dev/models/download-service.ts";
import { layOutModel } from "../dev/models/lay-out-model.ts";
import { findChromium } from "../dev/shell/chromium.ts";
import type { ModelDownloads } from "../src/main/models/model-downloads.ts";
import { CLOUD_PATHS } from "../src/shared/cloud/protocol.ts";
import type { MeetingStatus } from "../src/shared/engine/engine-state.ts";
import type { HistoryListItem } from "../src/shared/history/history-records.ts";
import type { AppConfig } from "../src/shared/settings/app-config.ts";
import { type DictationRun, signIn, startDictation, untilPillRests } from "./harness/dictation.ts";
import { clickIn, seeIn } from "./harness/look-and-click.ts";
import { dictate, speakSentences } from "./harness/spoken-dictation.ts";
import { type ShellOptions, waitFor } from "./harness/start-shell.ts";
import { startTovrin } from "./harness/start-tovrin.ts";

// Whoever chose Local is heard by this computer alone. Every connection counts here, to whomever.

const OF_THE_ACCOUNT = /auth\/|\/v1\/(?:account|preferences)$|\/client-policy$|\/favicon.ico$/;
const recording = speakSentences(["the meeting starts at ten in the morning"]);
const home = mkdtempSync(join(tmpdir(), "tovrin-local-only-"));
const userData = join(home, ".config/Tovrin-Desktop-Dev");
const connections = join(home, "connections");
const pageRequests = join(home, "page-requests.json");

/** Every program of Node's that the application consists of writes down whom it calls. */
const WATCH_CONNECTIONS = `data:text/javascript,${encodeURIComponent(`
  import { appendFileSync } from "node:fs";
  import { Socket } from "node:net";
  const { connect } = Socket.prototype;
  Socket.prototype.connect = function (...args) {
    const { host = "localhost", port } = [args[0]].flat()[0] ?? {};
    if (port) appendFileSync(${JSON.stringify(connections)}, host + ":" + port + "\\n");
    return connect.apply(this, args);
  };
`)}`;

let cloud: DevCloud;
let downloads: ModelDownloadService;
let options: ShellOptions;
let run: DictationRun;
let before: { cloud: number; downloads: number };

beforeAll(async () => {
  const microphone = join(home, "microphone.wav");
  writeFileSync(microphone, recording.wav);
  writeFileSync(connections, "");
  const browser = join(home, "chromium");
  writeFileSync(
    browser,
    `#!/bin/sh\nexec '${findChromium()}' --log-net-log='${pageRequests}' "$@"\n`,
  );
  chmodSync(browser, 0o755);
  layOutModel(userData, "tovrin-asr-english");
  layOutModel(userData, "tovrin-local-meetings");
  cloud = await startDevCloud({ port: 0 });
  downloads = await startModelDownloads();
  options = {
    microphone: `${microphone}%noloop`,
    home,
    env: {
      ...downloads.env,
      TOVRIN_CLOUD_BASE_URL: cloud.baseUrl,
      CHROMIUM_PATH: browser,
      NODE_OPTIONS: `--import=${WATCH_CONNECTIONS}`,
    },
  };
  run = await startDictation({ ...options, cloud });
  expect(await inMain("api.downloadLocalCleanupModel()")).toMatchObject({ success: true });
  const dictation = { mode: "local", improveWritingStartMode: "raw" };
  const meeting = { mode: "local", localModel: "" };
  for (const save of [
    `saveAudioTranscriptionSettings(${JSON.stringify(dictation)})`,
    `saveMeetingSettings(${JSON.stringify(meeting)})`,
  ]) {
    expect(await inMain(`api.${save}`), save).toMatchObject({ success: true });
  }
  await inMain("api.invokeEngine('setMeetingCaptureMode', ['microphone'])");
});
afterAll(async () => {
  await run?.tovrin.stop();
  await run?.stop();
  await downloads?.stop();
  await cloud?.stop();
  rmSync(home, { recursive: true, maxRetries: 5 });
});
beforeEach(() => {
  before = { cloud: cloud.received.requests.length, downloads: downloads.received.length };
});

const inMain = <Answer>(code: string) => run.tovrin.inPage<Answer>("main", code);

/** What the cloud and the models' files were asked for since this test began. */
const asked = () => [
  ...cloud.received.requests.slice(before.cloud).map(({ method, path }) => `${method} ${path}`),
  ...downloads.received.slice(before.downloads).map(({ path }) => `a model's ${path}`),
];

/** Whom the application called but the cloud and the models' files. */
function readOtherCalls(): string[] {
  const { baseUrl } = JSON.parse(downloads.env.TOVRIN_MODEL_DOWNLOADS) as ModelDownloads;
  const known = [cloud.baseUrl, baseUrl].map((address) => new URL(address).host);
  const called = readFileSync(connections, "utf8").split("\n").filter(Boolean);
  // What the browser asks of its own accord has another initiator than a page.
  const byPages = readFileSync(pageRequests, "utf8").matchAll(
    /^.*"initiator":"file:.*"url":"([^"]+)"/gm,
  );
  const pageCalls = Array.from(byPages, ([, address = ""]) => new URL(address));
  expect(pageCalls.length).toBeGreaterThan(0);
  return [
    ...called.filter((address) => !known.includes(address)),
    // Only the road to the controller.
    ...pageCalls
      .filter(({ protocol, hostname }) => protocol !== "ws:" || hostname !== "127.0.0.1")
      .map(String),
  ];
}

async function dictateText(): Promise<string> {
  await run.desktop.clearText();
  await dictate(run, recording);
  return (await run.waitForText()).text;
}

async function holdMeeting(): Promise<void> {
  const status = async () =>
    (await inMain<{ meeting?: MeetingStatus }>("api.getEngineState()")).meeting;
  await inMain("api.invokeEngine('toggleMeeting', [])");
  await waitFor(
    "words",
    () =>
      inMain<number>(
        "api.getMeetingTranscript().then(({ utterances }) => utterances.length || undefined)",
      ),
    60_000,
  );
  await inMain("api.invokeEngine('toggleMeeting', [])");
  await waitFor("the saved meeting", async () => (await status())?.statusText === "Saved");
}

it("dictates, rewrites, meets and tries again without a word to anybody", async () => {
  expect((await dictateText()).charAt(0)).toMatch(/[a-z]/);
  // Until then, a switch is meant for the dictation that is just ending.
  await untilPillRests(run);
  await inMain("api.invokeEngine('setOverlayImproveWritingEnabled', [true])");
  expect((await dictateText()).charAt(0)).toMatch(/[A-Z]/);
  await holdMeeting();
  const { items } = await inMain<{ items: HistoryListItem[] }>("api.listHistory({})");
  const entry = `api.getHistoryEntry(${JSON.stringify(items[0]?.id)})`;
  const retry = `api.invokeEngine("processHistoryRetry", [{ item }])`;
  expect(await inMain(`${entry}.then(({ item }) => ${retry})`)).toMatchObject({
    ok: false,
    error: expect.stringContaining("Another try runs in the cloud"),
  });
  expect(asked()).toEqual([]);
  expect(readOtherCalls()).toEqual([]);
});

it("practises here too, also in other programs while the walkthrough waits behind them", async () => {
  const { shell } = run.tovrin;
  const { id } = await run.tovrin.window("main");
  await inMain(`localStorage.setItem("tovrin.signedInOnboarding.status", "paused")`);
  await inMain(`localStorage.setItem("tovrin.signedInOnboarding.currentStep", "dictation")`);
  for (const name of ["History", "Dictation", "Continue onboarding"]) {
    await clickIn(run.tovrin, name);
  }
  await seeIn(run.tovrin, "Try dictation now");
  const practised = (beginning: RegExp) =>
    waitFor(`practised words like ${beginning}`, async () =>
      beginning.test(await inMain<string>(`document.querySelector("textarea").value`)),
    );
  const canContinue = () =>
    inMain<boolean>(
      `[...document.querySelectorAll("button")].some(
        (button) => button.textContent === "Continue" && button.ariaDisabled !== "true")`,
    );
  expect(await canContinue()).toBe(false);
  await shell.closeWindow(id);
  // As the settings say: a practice in its own window has it rewritten.
  expect((await dictateText()).charAt(0)).toMatch(/[a-z]/);
  await practised(/^[a-z]/);
  await waitFor("the way on", canContinue);
  expect(asked()).toEqual([]);

  await shell.showWindow(id);
  await shell.focusWindow(id);
  await waitFor("the keyboard", () => inMain<boolean>("document.hasFocus()"));
  // The engine hears everything in its order, also that somebody practises in this window now.
  await inMain(`api.invokeEngine("setDictationError", [""])`);
  await dictate(run, recording);
  await practised(/^[A-Z]/);
  expect(asked().filter((call) => !OF_THE_ACCOUNT.test(call))).toEqual([]);
  await clickIn(run.tovrin, "Exit setup");
});

it("asks for the account's own things alone at a start and after a change of accounts", async () => {
  await run.tovrin.stop();
  const env = { ...options.env, ...run.desktop.env };
  run = { ...run, tovrin: startTovrin({ ...options, env }) };
  await run.tovrin.waitForLine('"stage":"hotkey-ready"');
  await run.tovrin.waitForLine(/local-realtime-warmup.*"ready"/);
  await dictateText();
  cloud.script.refuseNext({ path: CLOUD_PATHS.preferences, status: 503, times: 1000 });
  await inMain("api.authSignOut()");
  await signIn(run.tovrin);
  expect((await inMain<AppConfig>("api.getConfig()")).routing.transcription.mode).toBe("local");
  await dictateText();
  expect(asked().filter((call) => !OF_THE_ACCOUNT.test(call))).toEqual([]);
  expect(readOtherCalls()).toEqual([]);
});
