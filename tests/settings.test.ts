import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, it, onTestFinished } from "vitest";
import { type DevCloud, startDevCloud } from "../dev/cloud/server.ts";
import { type ModelDownloadService, startModelDownloads } from "../dev/models/download-service.ts";
import { layOutModel } from "../dev/models/lay-out-model.ts";
import type { AppConfig } from "../src/shared/settings/app-config.ts";
import {
  LOCAL_DICTATION_MODEL_IDS,
  LOCAL_MEETING_MODEL_ID,
} from "../src/shared/settings/local-model-ids.ts";
import { signIn, startDictation } from "./harness/dictation.ts";
import { keepOutOfLogs } from "./harness/private-texts.ts";
import { type ShellOptions, waitFor } from "./harness/start-shell.ts";
import { startTovrin, type TovrinRun } from "./harness/start-tovrin.ts";

// The settings as people change them: in the window, with keys and pointer, and kept over a restart.

const USER_DATA = ".config/Tovrin-Desktop-Dev";
const DOWNLOAD_TIMEOUT_MS = 100_000;
const FOR_GOOD_MS = 600_000;
/** Two at once on a busy machine. */
const START_TIMEOUT_MS = 60_000;
const SAVE_BUTTON = "[aria-describedby=settings-save-guidance]";
const DOWNLOAD_BUTTON = "#local-transcription-model-download-btn";
const DISCARD_BUTTON = `:has(> ${SAVE_BUTTON}) > :first-child`;

function workWindow(tovrin: TovrinRun) {
  const click = async (selector: string) => {
    const element = `document.querySelector(${JSON.stringify(selector)})`;
    await tovrin.inPage("main", `${element}?.scrollIntoViewIfNeeded()`);
    await tovrin.shell.click((await tovrin.window("main")).id, selector);
  };
  const type = async (text: string) => tovrin.shell.type((await tovrin.window("main")).id, text);
  const shows = (selector: string) =>
    waitFor(selector, () =>
      tovrin.inPage<boolean>(
        "main",
        `Boolean(document.querySelector(${JSON.stringify(selector)})?.checkVisibility())`,
      ),
    );
  const saveBar = () =>
    tovrin.inPage<string>(
      "main",
      `document.querySelector("#settings-save-guidance")?.textContent ?? ""`,
    );
  const pressSave = async () => {
    // A choice of Local first has its model looked up.
    await shows(`${SAVE_BUTTON}[aria-disabled=false]`);
    await click(SAVE_BUTTON);
  };
  return {
    click,
    type,
    saveBar,
    pressSave,
    async openPage(page: string) {
      await click("#tab-settings");
      await shows(`[data-settings-section="${page}"]`);
      await click(`[data-settings-section="${page}"]`);
      await shows(`#settings-section-${page}`);
    },
    async save() {
      await pressSave();
      await waitFor("the settings to be saved", async () => (await saveBar()) === "");
    },
    settings: () => tovrin.inPage<AppConfig>("main", "api.getConfig()"),
    toasts: () =>
      tovrin.inPage<string>("main", `document.querySelector("[data-sonner-toaster]")?.textContent`),
  };
}

interface Computer {
  tovrin: TovrinRun;
  window: ReturnType<typeof workWindow>;
}

/** Everything ends with the test. */
async function startCloud(): Promise<DevCloud> {
  const cloud = await startDevCloud({ port: 0 });
  onTestFinished(() => cloud.stop());
  return cloud;
}

async function startModels(): Promise<ModelDownloadService> {
  const downloads = await startModelDownloads();
  onTestFinished(() => downloads.stop());
  return downloads;
}

function createHome(): string {
  const home = mkdtempSync(join(tmpdir(), "tovrin-test-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  return home;
}

async function startComputer(
  cloud: DevCloud,
  { home = createHome(), env = {} }: ShellOptions = {},
): Promise<Computer> {
  const tovrin = startTovrin({
    home,
    env: { TOVRIN_CLOUD_BASE_URL: cloud.baseUrl, SHELL_EXTERNAL_LINKS: "record", ...env },
  });
  onTestFinished(() => tovrin.stop());
  await tovrin.waitForLine('"stage":"background-auth-completed"', START_TIMEOUT_MS);
  return { tovrin, window: workWindow(tovrin) };
}

async function startSignedIn(cloud: DevCloud, options?: ShellOptions): Promise<Computer> {
  const computer = await startComputer(cloud, options);
  await signIn(computer.tovrin);
  return computer;
}

/** By keyboard: the list that a click opens belongs to the system. */
async function chooseNext({ tovrin }: Computer, select: string): Promise<void> {
  await tovrin.inPage("main", `document.querySelector("${select}").focus()`);
  const { id } = await tovrin.window("main");
  await tovrin.shell.keyDown(id, "ArrowDown");
  await tovrin.shell.keyUp(id, "ArrowDown");
}

/** What each control of a settings page says of its setting. */
const readControls = ({ tovrin }: Computer, page: string) =>
  tovrin.inPage<string[]>(
    "main",
    `[...document.querySelectorAll("#settings-section-${page} :is(input, textarea, select, [role])")]
      .map((control) => control.ariaChecked ?? control.value ?? "")`,
  );

async function addWord({ tovrin, window }: Computer, word: string): Promise<void> {
  keepOutOfLogs(word);
  await window.openPage("text-cleanup");
  await window.click("#cleanup-custom-words");
  await window.type(word);
  await tovrin.shell.keyDown((await tovrin.window("main")).id, "Enter");
}

async function describeYourself({ window }: Computer, background: string): Promise<void> {
  keepOutOfLogs(background);
  await window.openPage("user-context");
  await window.click("#user-context-background");
  await window.type(background);
}

it("keeps what was changed on each page", async () => {
  const cloud = await startCloud();
  const home = createHome();
  layOutModel(join(home, USER_DATA), LOCAL_MEETING_MODEL_ID);
  const { env } = await startModels();
  const computer = await startSignedIn(cloud, { home, env });
  const { window } = computer;
  const shown = new Map<string, string[]>();
  const flip = (page: string) => window.click(`#settings-section-${page} [role=switch]:enabled`);
  const changes: [page: string, change: () => Promise<void>][] = [
    ["user-context", () => describeYourself(computer, "Teaches chemistry")],
    ["text-cleanup", () => addWord(computer, "Zephyrine")],
    ["output", () => flip("output")],
    ["transcription", () => window.click("#transcription-improve-writing-start-raw")],
    ["copilot", () => flip("copilot")],
    ["meeting", () => window.click("#meeting-mode-local")],
    ["app", () => flip("app")],
    ["privacy", () => flip("privacy")],
  ];
  for (const [page, change] of changes) {
    await window.openPage(page);
    await change();
    await window.save();
    shown.set(page, await readControls(computer, page));
  }

  // What is unsaved is not kept.
  await window.openPage("app");
  await flip("app");
  await computer.tovrin.shell.answerNextBox("Discard and quit");
  await computer.tovrin.shell.quit();
  expect(await computer.tovrin.exited).toBe(0);
  await computer.tovrin.stop();
  const again = await startComputer(cloud, { home, env });
  const { window: reopened } = again;
  for (const [page, controls] of shown) {
    await reopened.openPage(page);
    await waitFor(
      () => `the saved values of ${page}`,
      async () => `${await readControls(again, page)}` === `${controls}`,
    );
  }
  expect(await reopened.settings()).toMatchObject({
    userContext: { background: "Teaches chemistry" },
    cleanupRules: { vocabularyHints: ["Tovrin", "Zephyrine"] },
    output: { paste: false, clipboard: true },
    modes: { transcription: { improveWriting: { startMode: "raw" } } },
    routing: { meeting: { mode: "local" } },
    app: {
      copilot: { openChatByDefaultOnHotkey: true },
      overlay: { idleQuickLineEnabled: false },
      privacy: { persistAudio: false },
    },
  });
});

it("tells on each page that nothing was saved, and keeps what was typed", async () => {
  const cloud = await startCloud();
  const home = createHome();
  layOutModel(join(home, USER_DATA), LOCAL_MEETING_MODEL_ID);
  const { env } = await startModels();
  const computer = await startSignedIn(cloud, { home, env });
  const { tovrin, window } = computer;
  const flip = (page: string) => window.click(`#settings-section-${page} [role=switch]:enabled`);
  type Changes = [page: string, change: () => Promise<void>][];
  const changeInVain = async (changes: Changes, refuse: () => void) => {
    for (const [page, change] of changes) {
      await window.openPage(page);
      await change();
      refuse();
      await window.pressSave();
      await waitFor(`the failure on ${page} to be told`, async () =>
        /saved/i.test(await window.toasts()),
      );
      expect(await window.saveBar()).not.toBe("");
      await window.click(DISCARD_BUTTON);
      await waitFor("the failure to be over", async () => !/saved/i.test(await window.toasts()));
    }
  };
  await changeInVain(
    [
      ["user-context", () => describeYourself(computer, "Repairs clocks")],
      ["text-cleanup", () => addWord(computer, "Ypsilanti")],
      ["output", () => flip("output")],
      ["transcription", () => chooseNext(computer, "#transcription-language-select")],
    ],
    () => cloud.script.refuseNext({ path: "/v1/preferences", status: 503, times: 5 }),
  );

  // What only this computer keeps can't be written any more.
  mkdirSync(join(home, USER_DATA, "config.json.tmp"));
  const recordShortcut = async () => {
    const { id } = await tovrin.window("main");
    await window.click('[aria-label="Edit shortcut"]');
    await waitFor("the keys to be read", () =>
      tovrin.inPage<boolean>("main", `document.body.textContent.includes("Press keys...")`),
    );
    for (const key of ["ControlLeft", "AltLeft"]) await tovrin.shell.keyDown(id, key);
    for (const key of ["AltLeft", "ControlLeft"]) await tovrin.shell.keyUp(id, key);
  };
  await changeInVain(
    [
      ["copilot", () => flip("copilot")],
      ["meeting", () => window.click("#meeting-mode-local")],
      ["app", () => flip("app")],
      ["privacy", () => flip("privacy")],
      ["hotkeys", recordShortcut],
    ],
    () => {},
  );
});

it("takes in what another computer saved, and keeps what is unsaved here", async () => {
  const cloud = await startCloud();
  const [here, there] = await Promise.all([startSignedIn(cloud), startSignedIn(cloud)]);
  await addWord(here, "Quillfeather");
  await describeYourself(there, "Grows lemons");
  await there.window.save();

  await here.tovrin.shell.power("resume");
  await waitFor(
    "the profile of the other computer",
    async () => (await here.window.settings()).userContext.background === "Grows lemons",
  );
  expect(await here.window.saveBar()).toBe("You have unsaved changes");
  await here.window.save();
  const both = {
    userContext: { background: "Grows lemons" },
    cleanupRules: { vocabularyHints: ["Tovrin", "Quillfeather"] },
  };
  expect(await here.window.settings()).toMatchObject(both);
  await there.tovrin.shell.power("resume");
  await waitFor("the word of the first computer", async () =>
    (await there.window.settings()).cleanupRules.vocabularyHints.includes("Quillfeather"),
  );
  expect(await there.window.settings()).toMatchObject(both);
});

it("works without the cloud, once the model that was chosen is there", async () => {
  const cloud = await startCloud();
  cloud.script.entitlements = { cloudAccess: false };
  const home = createHome();
  const { english, multilingual, multilingualLite } = LOCAL_DICTATION_MODEL_IDS;
  layOutModel(join(home, USER_DATA), multilingual);
  const { env } = await startModels();
  const computer = await startSignedIn(cloud, { home, env });
  const { tovrin, window } = computer;
  const savedModel = async () => (await window.settings()).localTranscription.model;
  const focusedId = () => tovrin.inPage<string>("main", "document.activeElement.id");
  const MODEL_LIST = "#local-transcription-model-select";

  await window.openPage("transcription");
  expect(await tovrin.inPage("main", `document.querySelector("#transcription-mode-cloud")`)).toBe(
    null,
  );
  expect(await savedModel()).toBe(english);
  await chooseNext(computer, MODEL_LIST);
  await window.save();
  expect(await savedModel()).toBe(multilingual);

  await chooseNext(computer, MODEL_LIST);
  await waitFor("the hint", async () => (await window.saveBar()).startsWith("Download"));
  await window.click(SAVE_BUTTON);
  await waitFor(
    "the download button",
    async () => (await focusedId()) === DOWNLOAD_BUTTON.slice(1),
  );
  await window.click(DOWNLOAD_BUTTON);
  const isDownloading = async () => (await window.saveBar()).includes("still downloading");
  await waitFor("the download", isDownloading);
  // Gigabytes are verified.
  await waitFor("its end", async () => !(await isDownloading()), DOWNLOAD_TIMEOUT_MS);
  await window.save();
  expect(await savedModel()).toBe(multilingualLite);
});

it("switches to Local at once without a network, and saves as soon as that is back", async () => {
  const cloud = await startCloud();
  const home = createHome();
  layOutModel(join(home, USER_DATA), LOCAL_DICTATION_MODEL_IDS.english);
  const { env } = await startModels();
  const first = await startSignedIn(cloud, { home, env });
  await first.tovrin.stop();
  const isLocal = ({ routing }: Pick<AppConfig, "routing">) =>
    routing.transcription.mode === "local";

  cloud.goOfflineFor(FOR_GOOD_MS);
  const { tovrin, window } = await startComputer(cloud, { home, env });
  await window.openPage("transcription");
  await window.click("#transcription-mode-local");
  await window.save();
  expect(isLocal(await window.settings())).toBe(true);

  cloud.goOfflineFor(0);
  await window.openPage("output");
  await window.click("#settings-section-output [role=switch]");
  await window.save();
  const there = await startSignedIn(cloud);
  await waitFor("the choice on another computer", async () =>
    isLocal(await there.window.settings()),
  );
  await tovrin.stop();
});

it("records a shortcut without starting a dictation, and works with the new one only", async () => {
  const run = await startDictation();
  onTestFinished(run.stop);
  const { tovrin, desktop } = run;
  const window = workWindow(tovrin);
  const isRecording = () =>
    tovrin.inPage<boolean>(
      "main",
      "api.getEngineState().then((state) => state.recording.isRecording)",
    );

  // The settings are looked at for the first time, with a hand on the hotkey.
  await run.press();
  await waitFor("a recording", isRecording);
  await window.openPage("hotkeys");
  await run.release();
  await waitFor("the end of the recording", async () => !(await isRecording()));

  await window.click('[aria-label="Edit shortcut"]');
  await waitFor("the keys to be read", () =>
    tovrin.inPage<boolean>("main", `document.body.textContent.includes("Press keys...")`),
  );
  await run.hold(600);
  expect(await isRecording()).toBe(false);

  const { id } = await tovrin.window("main");
  for (const key of ["ControlLeft", "AltLeft"]) await tovrin.shell.keyDown(id, key);
  await tovrin.shell.keyUp(id, "AltLeft");
  await tovrin.shell.keyUp(id, "ControlLeft");
  await window.save();
  expect((await window.settings()).app.baseAssistantHotkey).toBe("Ctrl+Alt");

  await run.press();
  await pause(600);
  expect(await isRecording()).toBe(false);
  await run.release();
  await desktop.clearText();
  await desktop.keyDown("ctrl", "alt");
  await waitFor("a recording", isRecording);
  await pause(2500);
  await desktop.keyUp("ctrl", "alt");
  expect((await run.waitForText()).text).toContain("ten in the morning");

  // With Sticky Keys, one after another.
  await window.click('[aria-label="Edit shortcut"]');
  await waitFor("the keys to be read", () =>
    tovrin.inPage<boolean>("main", `document.body.textContent.includes("Press keys...")`),
  );
  await tovrin.inPage(
    "main",
    `for (const code of ["ControlLeft", "F9"]) {
      dispatchEvent(new KeyboardEvent("keydown", { code, ctrlKey: true }));
      dispatchEvent(new KeyboardEvent("keyup", { code }));
    }`,
  );
  await window.save();
  expect((await window.settings()).app.baseAssistantHotkey).toBe("Ctrl+F9");
});
