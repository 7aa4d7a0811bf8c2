/*
 * Drives the running application through its windows, shortcuts, tray and screens, and checks what
 * is shown, where it lies and who holds the keys. One run serves the tests in their order, and
 * some settings and positions carry over from one to the next. The helpers read the pill and the
 * toast from the overlay's page, but ask the shell whether the window is visible. Cloud answers
 * are queued before the step that needs them. The last test quits the shared run, so nothing that
 * uses it can follow.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished } from "vitest";
import type { RendererSurface } from "../src/shared/ipc/surface-pages.ts";
import { type DictationRun, startDictation, untilPillRests } from "./harness/dictation.ts";
import { clickIn } from "./harness/look-and-click.ts";
import { waitFor } from "./harness/start-shell.ts";
import { startTovrin } from "./harness/start-tovrin.ts";

const PICTURES = join(import.meta.dirname, "../test-results/windows");
const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 };
const SECOND_SCREEN = { x: 1920, y: 0, width: 1280, height: 800 };
const SPOKEN_MS = 1500;
/** A press sooner after a release would be the second tap that keeps a recording going by itself. */
const NEXT_PRESS_MS = 400;
/** Borrowed keys go back at once; the rest is for machines that do much else. */
const KEYS_RETURNED_MS = 5000;

let run: DictationRun;

beforeAll(async () => {
  mkdirSync(PICTURES, { recursive: true });
  console.info(`Pictures of the overlay: ${PICTURES}`);
  run = await startDictation();
});
afterAll(() => run?.stop());
// Rest comes first and clearing second: text still on its way from the last test would otherwise
// land in the emptied field.
beforeEach(async () => {
  await untilPillRests(run);
  await run.desktop.clearText();
});

const overlay = () => run.tovrin.window("overlay");
const isShown = async (surface: RendererSurface) => (await run.tovrin.window(surface)).visible;
const inOverlay = <Answer>(code: string) => run.tovrin.inPage<Answer>("overlay", code);

/** Waits until the pill is in this phase, and on the screen. */
async function seePill(phase: string): Promise<void> {
  let shown = "";
  // A function, because `shown` changes with each attempt; a string built here would always report
  // an empty pill.
  const missed = () => `the pill to be ${phase}; there is: ${shown}`;
  await waitFor(missed, async () => {
    shown = await inOverlay<string>(
      `[...document.querySelectorAll(".overlay-root")].map(
        ({ dataset, innerText }) => dataset.phase + " " + innerText).join()`,
    );
    // The page's answer is the phase, a blank and the pill's text, so the blank makes sure that
    // the whole phase matches. The window is asked as well, since a page can hold a pill while its
    // window is hidden.
    return shown.startsWith(`${phase} `) && (await isShown("overlay"));
  });
}

const seeToast = (title: string) =>
  waitFor(`the toast "${title}"`, async () => {
    // Without a toast this is undefined, which counts as not yet. On success the text itself is
    // the result.
    const text = await inOverlay<string>(`document.querySelector(".overlay-toast")?.innerText`);
    return text?.includes(title) && (await isShown("overlay")) && text;
  });

/**
 * Leaves the key pressed, so the caller must release it or end the recording in another way. A
 * page without a pill also counts as being over, because its undefined phase is not among the
 * three busy ones.
 */
async function startRecording(): Promise<void> {
  // A press while the last recording is still being written starts nothing.
  await waitFor("the last dictation to be over", () =>
    inOverlay<boolean>(
      `!["starting", "recording", "processing"].includes(
        document.querySelector(".overlay-root")?.dataset.phase)`,
    ),
  );
  await delay(NEXT_PRESS_MS);
  await run.press();
  await seePill("recording");
}

/** Speaks once the recording has begun: a busy machine takes its time to open the microphone. */
async function dictate(transcript: string, delayMs = 0): Promise<void> {
  // Queued before the key goes down, so the answer is ready however soon it is asked for.
  // `delayMs` holds it back, which gives a test time to act between release and text.
  run.cloud.script.answerNext({ transcript, delayMs });
  await startRecording();
  await delay(SPOKEN_MS);
  await run.release();
}

/**
 * Merges the changes into the whole configuration, read and saved through the main page. They are
 * written into the script as JSON, so they must be plain data. Nothing is undone afterwards: later
 * tests see the new values.
 */
async function changeOverlaySettings(changes: object): Promise<void> {
  const { success } = await run.tovrin.inPage<{ success: boolean }>(
    "main",
    `api.getConfig().then((config) => {
      Object.assign(config.app.overlay, ${JSON.stringify(changes)});
      return api.saveConfig(config);
    })`,
  );
  expect(success).toBe(true);
}

/** Keeps the overlay's page busy, so that it neither paints nor answers; tells whether it still is. */
async function hangOverlay(durationMs: number): Promise<() => boolean> {
  // The loop starts from a timer, so this call gets its answer before the page blocks.
  await inOverlay(`void setTimeout(() => {
    const end = Date.now() + ${durationMs};
    while (Date.now() < end);
  })`);
  let isHung = true;
  const recover = () => {
    isHung = false;
  };
  // This question waits behind the loop and is answered when the page is free again. It is
  // deliberately not awaited. A rejection also ends the hang, so a page that dies does not leave
  // the flag set for good.
  inOverlay("1").then(recover, recover);
  return () => isHung;
}

/** Finds a line that is printed from now on. */
function expectLine(text: string): () => Promise<unknown> {
  const { lines } = run.tovrin;
  const start = lines.length;
  return () => waitFor(`the line ${text}`, () => lines.slice(start).some((l) => l.includes(text)));
}

/** Ends the page's process and waits for the page that takes its place. */
async function crash(surface: RendererSurface): Promise<void> {
  const { id } = await run.tovrin.window(surface);
  // The mark lives in the old page's globals and dies with them. A page that answers without it
  // must therefore be the new one, although the window's id is the same.
  await run.tovrin.shell.evaluate(id, "void (globalThis.isDoomed = true)");
  await run.tovrin.shell.crash(id);
  await waitFor(`the ${surface} page to come back`, async () => {
    const isBack = run.tovrin.shell.evaluate(
      id,
      `!globalThis.isDoomed && document.querySelector("#root")?.childElementCount > 0`,
    );
    // A dying page may reject the question or never answer it. Both count as not yet, the latter
    // after 500 ms, so that the next attempt can ask again.
    return (await Promise.race([isBack.catch(() => false), delay(500)])) === true;
  });
}

/**
 * Ends the renderers of this run and spares those of other programs. The process started with this
 * run's home directory gives the process group; a renderer line such as "812 800 …" is then killed
 * as pid 812 if that group is 800. Without a match, no process is killed.
 */
function killPages(): void {
  const processes = execFileSync("ps", ["-eo", "pid=,pgid=,args="], { encoding: "utf8" });
  const browser = new RegExp(`^ *\\d+ +(\\d+) .*--user-data-dir=${run.tovrin.home}`, "m");
  const [, group] = browser.exec(processes) ?? [];
  const pages = new RegExp(`^ *(\\d+) +${group} .*--type=renderer`, "gm");
  for (const [, pid] of processes.matchAll(pages)) process.kill(Number(pid), "SIGKILL");
}

it("leaves the text on the clipboard when a key seems stuck, and says so", async () => {
  // Registered before Shift goes down, so the key is let go even if an expectation fails. A held
  // Shift would spoil the tests that follow.
  onTestFinished(() => run.desktop.keyUp("shift"));
  // The answer takes a second, which leaves time to press Shift between the release and the paste.
  await dictate("Nobody can paste this.", 1000);
  await run.desktop.keyDown("shift");
  await seeToast("Transcription copied");
  expect(await run.tovrin.shell.clipboardText()).toBe("Nobody can paste this. ");
  expect((await run.desktop.readText()).text).toBe("");
});

describe("a dictation on the screen", () => {
  it.each([1, 2])("shows every state, and a failure that can be retried, at %sx", async (scale) => {
    const { shell, screenshot, inPage } = run.tovrin;
    const takePicture = (name: string, surface: RendererSurface = "overlay") =>
      screenshot(surface, join(PICTURES, `${name}@${scale}x.png`));
    await shell.connectDisplays([{ ...SCREEN, scaleFactor: scale }]);
    // Holds the microphone back for a second, so that the starting phase lasts long enough for a
    // picture. The wrapper stays in place: the second scale wraps it again and waits two seconds,
    // unless the engine's page has been loaded anew.
    await inPage(
      "engine",
      `void (() => {
        const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
        navigator.mediaDevices.getUserMedia = async (wishes) => {
          await new Promise((resolve) => setTimeout(resolve, 1000));
          return open(wishes);
        };
      })()`,
    );
    const error = { code: "PROVIDER_FAILED", message: "The provider failed." };
    run.cloud.script.answerNext({ error, delayMs: 1500 });
    // The application then tries an upload.
    run.cloud.script.answerNext({ error });

    await seePill("idle");
    await takePicture("idle");
    await run.press();
    await seePill("starting");
    await takePicture("starting");
    await seePill("recording");
    // The canvas becomes a string, so one changed pixel is enough to count as movement.
    const readWaveform = () =>
      inOverlay<string>(`document.querySelector(".overlay-wave-bars").toDataURL()`);
    const before = await readWaveform();
    await waitFor("the waveform to move", async () => (await readWaveform()) !== before);
    await takePicture("recording");
    await waitFor("the live preview", () => isShown("overlay-preview"));
    expect(await inPage("overlay-preview", "document.body.innerText")).toMatch(/\w+ \w+/);
    await takePicture("preview", "overlay-preview");
    await run.release();
    await seePill("processing");
    await takePicture("processing");

    await seeToast("Retry");
    expect(await isShown("overlay-preview")).toBe(false);
    await takePicture("toast");
    // Queued before the click, since the retry asks the cloud again without a new press or
    // recording.
    run.cloud.script.answerNext({ transcript: `Said at ${scale}x.` });
    await shell.click((await overlay()).id, `.overlay-toast [data-overlay-action="toast_click"]`);
    expect((await run.waitForText()).text).toBe(`Said at ${scale}x.`);
    await seePill("idle");
  });
});

describe("the overlay's window", () => {
  beforeAll(async () => {
    // With the idle bar off, the window is hidden at rest, so the tests below can watch it come
    // and go.
    await changeOverlaySettings({ idleQuickLineEnabled: false });
    await waitFor("the mini bar to go", async () => !(await isShown("overlay")));
  });
  afterAll(() => changeOverlaySettings({ idleQuickLineEnabled: true }));

  it("comes only with a painted page, and goes also when the page hangs", async () => {
    let isHung = await hangOverlay(1500);
    await run.press();
    // Reading the window takes time, in which the page may recover and rightly be shown. The hang
    // is therefore checked again after the read; only a window visible while the page still hangs
    // fails.
    while (isHung()) expect((await isShown("overlay")) && isHung()).toBe(false);
    await seePill("recording");

    // Five seconds outlast both Escapes and the hiding. That the page still hangs afterwards shows
    // that the window went without its help.
    isHung = await hangOverlay(5000);
    await run.tovrin.shell.shortcut("Escape");
    await run.tovrin.shell.shortcut("Escape");
    await waitFor("the overlay to go", async () => !(await isShown("overlay")));
    expect(isHung()).toBe(true);
    await run.release();
    // Otherwise the next test would meet a page that still cannot answer.
    await waitFor("the page to go on", () => !isHung());
  });

  it("comes back after a crash; the recording ends with its key all the same", async () => {
    await startRecording();
    await crash("overlay");
    await seePill("recording");
    await delay(SPOKEN_MS);

    const isGone = expectLine("[overlay] process gone");
    // Not awaited yet, so that the key is released while the page is away. The line about the lost
    // process, watched for since before the crash, tells when that moment has come.
    const isBack = crash("overlay");
    await isGone();
    run.cloud.script.answerNext({ transcript: "Nothing was lost." });
    await run.release();
    expect((await run.waitForText()).text).toBe("Nothing was lost.");
    await isBack;
    // Nothing is being recorded any more and the idle bar is off, so the returned page must not
    // bring its window back.
    expect(await isShown("overlay")).toBe(false);
  });
});

describe("the borrowed keys", () => {
  const areBorrowed = async () => (await run.tovrin.shell.shortcuts()).length > 0;

  // Each entry ends the recording in its own way while Escape is borrowed. Afterwards the list of
  // global shortcuts must be empty, not merely lack Escape.
  it.each<[string, () => unknown]>([
    ["the key is let go", () => run.release()],
    [
      "Escape is pressed twice",
      async () => {
        await run.tovrin.shell.shortcut("Escape");
        await run.tovrin.shell.shortcut("Escape");
      },
    ],
    [
      "the cross is clicked",
      async () => {
        const { id } = await overlay();
        await run.tovrin.shell.hover(id, ".overlay-pill");
        await delay(300);
        await run.tovrin.shell.click(id, `[data-overlay-action="cancel"]`);
      },
    ],
    ["the computer goes to sleep", () => run.tovrin.shell.power("suspend")],
    ["the engine's process is lost", () => crash("engine")],
  ])("belong to other applications again when %s", async (_, end) => {
    await startRecording();
    expect(await run.tovrin.shell.shortcuts()).toContain("Escape");
    await end();
    await waitFor("the keys to be returned", async () => !(await areBorrowed()), KEYS_RETURNED_MS);
    // Except in the first case the key is still down here, and it must be up before the next test
    // can press it.
    await run.release();
  });
});

describe("a keyboard that lacks the backtick, or has it elsewhere", () => {
  // The desktop's variables come last so that they win over the process's own, and the layout
  // changes on the display under test.
  const setLayout = (layout: string) =>
    execFileSync("setxkbmap", [layout], { env: { ...process.env, ...run.desktop.env } });
  const strike = async (...keys: string[]) => {
    await run.desktop.keyDown(...keys);
    await run.desktop.keyUp(...keys.toReversed());
  };
  afterAll(() => setLayout("us"));

  it.each(["de", "fr"])("lets people type while they dictate hands-free: %s", async (layout) => {
    setLayout(layout);
    await startRecording();
    // Space, struck while the dictation key is held, keeps the recording going after the release.
    await strike("space");
    await run.release();
    await delay(SPOKEN_MS);
    await strike("a");
    await strike("7");
    // Only the number of characters is checked, so it does not matter which ones the layout gives.
    await waitFor("what was typed", async () => (await run.desktop.readText()).text.length === 2);
    const isRewriting = () =>
      run.tovrin.inPage<boolean>("main", "api.getOverlayTranscriptionImproveEnabled()");
    const before = await isRewriting();
    // The place of the backtick on other keyboards.
    await strike("49");
    await waitFor("the other way of writing", async () => (await isRewriting()) !== before);
    // Still two characters: the key that switched the way of writing must not type anything
    // itself.
    expect((await run.desktop.readText()).text).toHaveLength(2);
    // Both fields carry the same text, so the result does not depend on which way of writing the
    // switch led to.
    run.cloud.script.answerNext({ transcript: "Said.", content: "Said." });
    // A recording that goes on by itself ends with one more press of the key.
    await run.press();
    await run.release();
    await waitFor("the text", async () => (await run.desktop.readText()).text.includes("Said."));
  });
});

describe("pages whose process is lost", () => {
  // `crash` is the test itself: it receives the surface's name, and its wait for a new page is the
  // check.
  it.each(["main", "overlay", "overlay-preview", "copilot-panel"] as const)("come back: %s", crash);

  it("come back: engine, with a word about the recording that it ended", async () => {
    await startRecording();
    const isReady = expectLine('"stage":"hotkey-ready"');
    // Calls the shell directly, because the helper would return only once the new page is up, and
    // the toast is to be looked for at once.
    await run.tovrin.shell.crash((await run.tovrin.window("engine")).id);
    await seeToast("Recording interrupted");
    await run.release();
    await isReady();
    await dictate("Here again.");
    expect((await run.waitForText()).text).toBe("Here again.");
  });

  it("come back: an engine that hangs, though nobody ever touches its page", async () => {
    const isReady = expectLine('"stage":"hotkey-ready"');
    // The endless loop never gives the page back, so a new ready line can only come from an engine
    // that was started again. The timer lets this call return first.
    await run.tovrin.inPage("engine", "void setTimeout(() => { while (true); })");
    await isReady();
    await dictate("Here once more.");
    expect((await run.waitForText()).text).toBe("Here once more.");
  });
});

describe("the walkthrough's window", () => {
  it("fills the screen, cannot be made smaller, and gives the old place back", async () => {
    const main = () => run.tovrin.window("main");
    // Taken before the window grows, to be compared exactly once the mode is off again.
    const { bounds } = await main();
    const setMode = (isOn: boolean) =>
      run.tovrin.inPage("main", `api.setMainWindowOnboardingMode(${isOn})`);
    await setMode(true);
    await waitFor("the large window", async () => {
      const { maximized, resizable } = await main();
      return maximized && !resizable;
    });
    expect((await main()).bounds).toMatchObject({ width: SCREEN.width });
    await setMode(false);
    await waitFor("the old window", async () => !(await main()).maximized);
    expect(await main()).toMatchObject({ bounds, resizable: true });
  });
});

describe("a computer that sleeps", () => {
  it("is met by one recovery, one event each, and the overlay in its place", async () => {
    const { shell, inPage, lines } = run.tovrin;
    await inPage(
      "engine",
      `void (globalThis.powerEvents = [], api.onPowerEvent(({ type }) => powerEvents.push(type)))`,
    );
    const start = lines.length;
    await shell.power("suspend");
    await shell.power("resume");
    // The second resume follows at once. The engine hears of both and the overlay is put back
    // twice, but the two recoveries of the pages become one, which prints a single coalesced line.
    await shell.power("resume");
    // Three events are awaited, then the list is compared in order, so a fourth that has already
    // arrived fails too.
    const events = await waitFor("the power events", async () => {
      const seen = await inPage<string[]>("engine", "powerEvents");
      return seen.length >= 3 && seen;
    });
    expect(events).toEqual(["suspend", "resume", "resume"]);
    const count = (text: string) => lines.slice(start).filter((l) => l.includes(text)).length;
    expect(count("Wake renderer recovery coalesced.")).toBe(1);
    expect(count('"event":"wake-reasserted"')).toBe(2);
    expect(await isShown("overlay")).toBe(true);
  });
});

describe("the overlay's place", () => {
  const readBounds = async () => (await overlay()).bounds;
  // The whole window must lie inside, edges included. On the second screen, which spans 1920 to
  // 3200, a window 300 wide may start at 2900 at most.
  const seeOverlayOn = (screen: typeof SCREEN) =>
    waitFor(`the overlay on the screen at ${screen.x}`, async () => {
      const { x, y, width, height } = await readBounds();
      const isInside = x >= screen.x && x + width <= screen.x + screen.width;
      return isInside && y >= screen.y && y + height <= screen.y + screen.height;
    });

  it("is above the live preview, which covers its upper half", async () => {
    const order = await run.tovrin.shell.stackingOrder();
    const preview = await run.tovrin.window("overlay-preview");
    // The list runs from the bottom up, so the greater index is the window on top.
    expect(order.indexOf((await overlay()).id)).toBeGreaterThan(order.indexOf(preview.id));
  });

  it("follows the pointer from screen to screen, but not during a recording", async () => {
    const { shell } = run.tovrin;
    await changeOverlaySettings({ positionMode: "cursor-display" });
    await shell.connectDisplays([SCREEN, SECOND_SCREEN]);
    await shell.moveCursor(SECOND_SCREEN.x + 100, 100);
    await seeOverlayOn(SECOND_SCREEN);
    await startRecording();
    await shell.moveCursor(100, 100);
    // Gives the overlay time to follow the pointer wrongly; without the pause the next check would
    // pass before it could move.
    await delay(1000);
    await seeOverlayOn(SECOND_SCREEN);
    // A screen that goes away overrules the recording: the overlay must move to the one that is
    // left.
    await shell.connectDisplays([SCREEN]);
    await seeOverlayOn(SCREEN);
    await run.release();
  });

  it("changes with the pill's handles", async () => {
    const { shell, inPage } = run.tovrin;
    await startRecording();
    const { id, bounds: before } = await overlay();
    await shell.hover(id, ".overlay-pill");
    await shell.drag(id, ".overlay-waveform", -300, -200);
    const dragged = { ...before, x: before.x - 300, y: before.y - 200 };
    // Waits on one coordinate, then compares the whole rectangle, so a change of size or a wrong x
    // fails as well. An overlay at x 800 must end at 500.
    await waitFor("the overlay to follow", async () => (await readBounds()).y === dragged.y);
    expect(await readBounds()).toEqual(dragged);

    await shell.hover(id, ".overlay-pill");
    await delay(300);
    await shell.drag(id, ".overlay-resize-handle", 50, 20);
    const readSettings = () =>
      inPage<{ positionMode: string; size: { width: number } }>(
        "main",
        "api.getConfig().then(({ app }) => app.overlay)",
      );
    await waitFor("a larger pill", async () => (await readSettings()).size.width > 78);
    // The test before this one set `cursor-display`, so `fixed` shows that moving the pill by hand
    // changed the setting.
    expect((await readSettings()).positionMode).toBe("fixed");
    expect((await readBounds()).width).toBeGreaterThan(dragged.width);
    await run.release();
    // The drag left the pointer at the pill; it moves to the corner so that the pill can come to
    // rest.
    await shell.moveCursor(0, 0);
    await seePill("idle");

    // The main window saves what it knows, and must know of the drag.
    for (const name of ["Settings", "App", "Color theme: System", "Dark", "Save changes"]) {
      await clickIn(run.tovrin, name);
    }
    const readTheme = "api.getConfig().then(({ app }) => app.appearance.theme)";
    await waitFor("the theme", async () => (await inPage("main", readTheme)) === "dark");
    expect((await readSettings()).positionMode).toBe("fixed");
  });
});

describe("the main window", () => {
  const main = () => run.tovrin.window("main");

  it("opens, closes and shows its settings from the tray", async () => {
    const { shell, inPage } = run.tovrin;
    // The listener is in place before the tray is used, because an action sent earlier would not
    // be seen.
    await inPage(
      "main",
      "void (globalThis.opened = [], api.onOverlayAction((action) => opened.push(action.destination)))",
    );
    await shell.chooseTrayEntry("Hide Tovrin");
    expect((await main()).visible).toBe(false);
    await shell.chooseTrayEntry("Microphone & mini bar…");
    expect((await main()).visible).toBe(true);
    await waitFor("the settings", () => inPage("main", "opened.length > 0"));
    // Exactly one action: the entry both shows the hidden window and sends it to a section.
    expect(await inPage("main", "opened")).toEqual([{ kind: "settings", section: "app" }]);
    // A click on the tray icon toggles, and the window is visible at this point, so it hides.
    await shell.clickTray();
    expect((await main()).visible).toBe(false);
    await shell.chooseTrayEntry("Show Tovrin");
    expect((await main()).visible).toBe(true);
  });

  it("hides when it is closed, and comes back when Tovrin is started again", async () => {
    await run.tovrin.shell.closeWindow((await main()).id);
    expect((await main()).visible).toBe(false);
    // With the same home, the second start ends at once with code 0 and the running application
    // shows its window instead.
    const second = startTovrin({ home: run.tovrin.home });
    expect(await second.exited).toBe(0);
    await waitFor("the main window", async () => (await main()).visible);
  });
});

it("dictates again after a system without memory ended all pages", async () => {
  // Watched before the kill, since the same line was already printed at earlier starts.
  const isReady = expectLine('"stage":"hotkey-ready"');
  killPages();
  await isReady();
  await dictate("Still here.");
  expect((await run.waitForText()).text).toBe("Still here.");
});

it("quits from the tray, and finds the overlay where it was left", async () => {
  const { home, shell, exited } = run.tovrin;
  const left = (await overlay()).bounds;
  // The application may go before it can answer the call, so a rejection is ignored here and the
  // exit code decides.
  await shell.chooseTrayEntry("Quit Tovrin").catch(() => {});
  expect(await exited).toBe(0);
  // The same home brings back the saved place, and the same desktop gives the screen on which it
  // is valid.
  const next = startTovrin({ home, env: run.desktop.env });
  try {
    await waitFor("the overlay", async () => (await next.window("overlay")).visible);
    expect((await next.window("overlay")).bounds).toEqual(left);
  } finally {
    // `afterAll` knows only the first run, so this one must be stopped here, even after a failed
    // expectation.
    await next.stop();
  }
});
