/*
 * Runs the application with its platform set to win32 on the harness's desktop, and tests both its
 * dictation and the native helper programs it works with. The tests share one desktop, application
 * and cloud through `run`, with a letter as the place where texts land, so later tests that read
 * the letter clear or rewrite it first. Requests to helpers go through `ask`, which keeps the
 * started helpers in `helpers` until `afterAll` stops them.
 */
import { execFileSync, spawn } from "node:child_process";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import {
  type HelperRecord,
  PersistentJsonHelper,
} from "../src/main/native/persistent-json-helper.ts";
import { type DictationRun, startDictation } from "./harness/dictation.ts";
import { openProgram } from "./harness/open-program.ts";
import { startSoundDesk } from "./harness/sound-desk.ts";
import { waitFor } from "./harness/start-shell.ts";

const PROGRAMS = join(import.meta.dirname, "../native/target/release");

let run: DictationRun;
const helpers = new Map<string, PersistentJsonHelper>();

/** Asks a helper program as the application does, which starts one process for each command. */
function ask(program: string, command: string, payload: HelperRecord = {}): Promise<HelperRecord> {
  // "text-writer activate_window" and "text-writer paste_insert" are two keys and so two helpers
  // of one program. A second request under the same key goes to the helper that is already there.
  const key = `${program} ${command}`;
  const binaryPath = join(PROGRAMS, `${program}.exe`);
  const helper = helpers.get(key) ?? new PersistentJsonHelper({ name: program, binaryPath });
  helpers.set(key, helper);
  return helper.request(command, payload);
}

beforeAll(async () => {
  run = await startDictation({ platform: "win32" });
  // The helpers that `ask` creates belong to this test process, not to the application, so the
  // process itself needs the display's name.
  vi.stubEnv("DISPLAY", run.desktop.env.DISPLAY);
});
afterAll(async () => {
  for (const helper of helpers.values()) helper.stop();
  await run.stop();
});

test("a dictation is pasted, and the window in front is known", async () => {
  expect(await run.tovrin.inPage("engine", "api.platform")).toBe("win32");
  expect(await run.tovrin.inPage("engine", "api.getActiveWindowInfo()")).toMatchObject({
    title: "Letter to Robin",
    processName: "chromium",
    pid: expect.any(Number),
    bounds: { x: 100, y: 50, width: 1000, height: 600 },
  });
  run.cloud.script.answerNext({ transcript: "Said while holding." });
  await run.hold(3500);
  expect((await run.waitForText()).text).toBe("Said while holding.");
});

test("selected words are read, copied and kept when text is put behind them", async () => {
  const text = "Bring your yellow boots.";
  await run.desktop.writeText(text);
  await run.desktop.keyDown("ctrl", "a");
  await run.desktop.keyUp("a", "ctrl");
  // A reply that isn't "ok" gives false and an empty selection gives an empty string; both make
  // `waitFor` ask again.
  const selection = await waitFor("the selection", async () => {
    const reply = await ask("context-reader", "selected_text");
    return reply.status === "ok" && String(reply.textBase64);
  });
  expect(Buffer.from(selection, "base64").toString()).toBe(text);
  expect(await ask("text-writer", "copy_selection")).toMatchObject({
    changed: true,
    containsText: true,
  });

  // The real handle serves as the counterpart to "1": with the wrong `expectedHwnd` nothing may be
  // sent, with the right one the paste goes through.
  const { hwnd } = await ask("context-reader", "active_window");
  // Asked for a window that isn't there, the display may take the focus from the one in front.
  expect(await ask("text-writer", "activate_window", { hwnd: "1" })).toMatchObject({
    success: false,
  });
  expect(await ask("text-writer", "activate_window", { hwnd })).toMatchObject({ success: true });
  expect(await ask("text-writer", "paste_insert", { expectedHwnd: "1" })).toMatchObject({
    sent: false,
  });
  expect(await ask("text-writer", "paste_insert", { expectedHwnd: hwnd })).toMatchObject({
    sent: true,
  });
  // The copied words are pasted behind the selection, so the letter holds them twice. A paste that
  // replaced the selection would leave them there once.
  await waitFor("the text behind the selected one", async () => {
    return (await run.desktop.readText()).text === text + text;
  });
});

test("a text goes where its user was when they let go, though they speak on at once", async () => {
  const { cloud, desktop, press, release } = run;
  await desktop.clearText();
  const env = { ...process.env, ...desktop.env };
  // Taken while the letter is still in front, because the terminal opened next takes the focus.
  const { hwnd: letter } = await ask("context-reader", "active_window");
  const other = spawn("st", ["-e", "cat"], { env, stdio: "ignore" });
  try {
    // Both `--sync` options make xdotool wait, first for the window to appear and then for it to
    // have the focus. After ten seconds the call throws instead of hanging.
    const focus = ["search", "--sync", "--onlyvisible", "--class", "st", "windowfocus", "--sync"];
    execFileSync("xdotool", focus, { env, timeout: 10_000 });
    // The answers are used in the order in which they are queued, one for each dictation.
    cloud.script.answerNext({ transcript: "First." });
    cloud.script.answerNext({ transcript: "Second." });
    // The key goes down in the terminal, the letter comes to the front after two seconds, and the
    // key goes up there a second later. The second dictation begins 50 ms after that, when the
    // first may still be under way.
    await press();
    await delay(2000);
    expect(await ask("text-writer", "activate_window", { hwnd: letter })).toMatchObject({
      success: true,
    });
    await delay(1000);
    await release();
    await delay(50);
    await run.hold(3500);
    const texts = () => desktop.readText().then(({ text }) => text);
    await waitFor("the second text", async () => (await texts()).includes("Second."));
    // Neither transcript has a space at its ends, so the one between them comes from the
    // application.
    expect(await texts()).toBe("First. Second.");
  } finally {
    other.kill();
  }
});

test("in the copilot's panel a dictation is written, and a question is about the window behind", async () => {
  const { cloud, desktop, press, release } = run;
  await desktop.clearText();
  const env = { ...process.env, ...desktop.env };
  // The handle also works as the window id that xprop takes. `naming` lacks its last argument, the
  // new title, which is added once to rename the letter and once to give its name back.
  const { hwnd } = await ask("context-reader", "active_window");
  // The letter stands for the panel from here on.
  const naming = ["-id", String(hwnd), "-f", "_NET_WM_NAME", "8u", "-set", "_NET_WM_NAME"];
  // Opened before the letter is activated again, so that this window ends up directly behind it.
  const mail = openProgram(desktop, ["st", "-T", "Mail", "-e", "cat"], desktop.folder);
  // With the keys in its field: the shell would still name the main window, which has none.
  const { id: mainWindow } = await run.tovrin.window("main");
  await run.tovrin.shell.minimizeWindow(mainWindow);
  try {
    execFileSync("xprop", [...naming, "Copilot Chat"], { env });
    expect(await ask("text-writer", "activate_window", { hwnd })).toMatchObject({ success: true });
    const front = await run.tovrin.inPage("engine", "api.getActiveWindowInfo()");
    expect(front).toMatchObject({ title: "Copilot Chat", pid: run.tovrin.process.pid });
    cloud.script.answerNext({ transcript: "First." });
    cloud.script.answerNext({ transcript: "Second." });
    await run.hold(3500);
    await delay(50);
    await press();
    await delay(3500);
    await release();
    const texts = () => desktop.readText().then(({ text }) => text);
    await waitFor("the second text", async () => (await texts()).includes("Second."));
    expect(await texts()).toBe("First. Second.");

    // The question is spoken between the two key chords.
    await desktop.keyDown("ctrl", "super", "c");
    await desktop.keyUp("c", "super", "ctrl");
    await delay(3500);
    await desktop.keyDown("ctrl", "super");
    await desktop.keyUp("super", "ctrl");
    const context = await waitFor(
      "the question",
      () => cloud.realtimeRequests().at(-1)?.contexts.at(-1) ?? false,
    );
    expect(context.app?.windowTitle).toBe("Mail");
  } finally {
    // Has to happen even after a failure, or the later tests would find the letter still named as
    // the panel.
    execFileSync("xprop", [...naming, "Letter to Robin"], { env });
    mail.close();
    await run.tovrin.shell.restoreWindow(mainWindow);
  }
});

test("a hands-free dictation ends when the screen is locked", async () => {
  await run.desktop.clearText();
  run.cloud.script.answerNext({ transcript: "Said hands-free." });
  // Two short holds start a dictation that goes on with no key down. After 3.5 seconds the letter
  // must still be empty, which shows that nothing but the lock ended it.
  await run.hold(100);
  await run.hold(100);
  await delay(3500);
  expect((await run.desktop.readText()).text).toBe("");
  await run.tovrin.shell.power("lock-screen");
  expect((await run.waitForText()).text).toBe("Said hands-free.");
});

test("the volume is read and set", async () => {
  // The variable is set before the first "system-audio" request, so the helpers start with it.
  // Setting and reading use two processes, so the 0.3 must come from the sound server and not from
  // a helper's memory.
  const desk = await startSoundDesk();
  vi.stubEnv("PULSE_SERVER", desk.env.PULSE_SERVER);
  await ask("system-audio", "set_volume", { volume: 0.3 });
  expect(await ask("system-audio", "get_volume")).toMatchObject({ muted: false, volume: 0.3 });
  await desk.stop();
});
