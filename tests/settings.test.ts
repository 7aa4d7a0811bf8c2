import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, it, onTestFinished } from "vitest";
import { type DevCloud, startDevCloud } from "../dev/cloud/server.ts";
import type { AppConfig } from "../src/shared/settings/app-config.ts";
import { signIn, startDictation } from "./harness/dictation.ts";
import { keepOutOfLogs } from "./harness/private-texts.ts";
import { waitFor } from "./harness/start-shell.ts";
import { startTovrin, type TovrinRun } from "./harness/start-tovrin.ts";

// The settings as people change them: in the window, with keys and pointer, and kept over a restart.

const BACKGROUND = "Teaches chemistry";
const WORD = "Zephyrine";

function workWindow(tovrin: TovrinRun) {
  const click = async (selector: string) =>
    tovrin.shell.click((await tovrin.window("main")).id, selector);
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
  return {
    click,
    type,
    saveBar,
    async openPage(page: string) {
      await click("#tab-settings");
      await shows(`[data-settings-section="${page}"]`);
      await click(`[data-settings-section="${page}"]`);
      await shows(`#settings-section-${page}`);
    },
    async save() {
      await shows("#settings-save-guidance");
      await click("[aria-describedby=settings-save-guidance]");
      await waitFor("the settings to be saved", async () => (await saveBar()) === "");
    },
    settings: () => tovrin.inPage<AppConfig>("main", "api.getConfig()"),
    toasts: () =>
      tovrin.inPage<string>("main", `document.querySelector("[data-sonner-toaster]")?.textContent`),
  };
}

async function startSignedIn(cloud: DevCloud, home: string): Promise<TovrinRun> {
  const tovrin = startTovrin({
    home,
    env: { TOVRIN_CLOUD_BASE_URL: cloud.baseUrl, SHELL_EXTERNAL_LINKS: "record" },
  });
  await tovrin.waitForLine('"stage":"background-auth-completed"');
  return tovrin;
}

it("keeps what was changed on each page, and tells when the service takes nothing", async () => {
  keepOutOfLogs(BACKGROUND);
  keepOutOfLogs(WORD);
  const home = mkdtempSync(join(tmpdir(), "tovrin-test-"));
  const cloud = await startDevCloud({ port: 0 });
  let tovrin = await startSignedIn(cloud, home);
  onTestFinished(async () => {
    await tovrin.stop();
    await cloud.stop();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  });
  await signIn(tovrin);
  let window = workWindow(tovrin);
  const flip = (page: string) => window.click(`#settings-section-${page} [role=switch]`);
  const changes: [page: string, change: () => Promise<void>][] = [
    [
      "user-context",
      async () => {
        await window.click("#user-context-background");
        await window.type(BACKGROUND);
      },
    ],
    [
      "text-cleanup",
      async () => {
        await window.click("#cleanup-custom-words");
        await window.type(WORD);
        await tovrin.shell.keyDown((await tovrin.window("main")).id, "Enter");
      },
    ],
    ["output", () => flip("output")],
    ["transcription", () => window.click("#transcription-improve-writing-start-raw")],
    ["copilot", () => flip("copilot")],
    ["app", () => flip("app")],
    ["privacy", () => flip("privacy")],
  ];
  for (const [page, change] of changes) {
    await window.openPage(page);
    await change();
    await window.save();
  }

  await tovrin.stop();
  tovrin = await startSignedIn(cloud, home);
  window = workWindow(tovrin);
  expect(await window.settings()).toMatchObject({
    userContext: { background: BACKGROUND },
    cleanupRules: { vocabularyHints: ["Tovrin", WORD] },
    output: { paste: false, clipboard: true },
    modes: { transcription: { improveWriting: { startMode: "raw" } } },
    app: {
      copilot: { includeScreenshot: false },
      overlay: { idleQuickLineEnabled: false },
      privacy: { persistAudio: false },
    },
  });

  cloud.script.refuseNext({ path: "/v1/preferences", status: 503, times: 5 });
  await window.openPage("output");
  await flip("output");
  await window.click("[aria-describedby=settings-save-guidance]");
  await waitFor("the failure to be told", async () => /saved/i.test(await window.toasts()));
  expect(await window.saveBar()).toBe("You have unsaved changes");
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

  await window.openPage("hotkeys");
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
  await desktop.keyDown("ctrl", "alt");
  await waitFor("a recording", isRecording);
  await pause(2500);
  await desktop.keyUp("ctrl", "alt");
  expect((await run.waitForText()).text).toContain("ten in the morning");
});
