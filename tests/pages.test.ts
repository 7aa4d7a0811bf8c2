/*
 * Starts the application once and checks from within its pages what they can load, ask and reach.
 * Code strings are evaluated in a page and their answers compared here, with the lines that the
 * application prints as a second witness. The order of the tests matters, since they share the
 * run: one leaves the main page at a changed address, from which its requests are refused. The
 * last test needs no page and reads the built scripts from disk.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { BUILT_SCRIPTS, findSourcePlace } from "../dev/source-place.ts";
import type { RendererSurface } from "../src/shared/ipc/surface-pages.ts";
import { RENDERER_SURFACES } from "../src/shared/ipc/surface-pages.ts";
import { waitFor } from "./harness/start-shell.ts";
import { startTovrin, type TovrinRun } from "./harness/start-tovrin.ts";

let tovrin: TovrinRun;
beforeAll(async () => {
  tovrin = startTovrin();
  await tovrin.waitForLine('"stage":"hotkey-ready"');
  await tovrin.waitForLine('"stage":"copilot-panel-warm-started"');
});
afterAll(() => tovrin?.stop());

/** What a page learns of its request: the answer, or why it was refused. */
const ask = (surface: RendererSurface, request: string) =>
  tovrin.inPage<string>(
    surface,
    `${request}.then((answer) => JSON.stringify(answer) ?? "nothing", (error) => error.message)`,
  );

it("opens all five pages, and finds each of them healthy", async () => {
  for (const surface of RENDERER_SURFACES) {
    await waitFor(`the ${surface} page to be loaded`, () =>
      tovrin.inPage<boolean>(surface, 'document.readyState === "complete"'),
    );
  }
  // The listener has to be there before the power event is sent. `void` keeps the promise from
  // being the result, since inPage would wait for it and the event would never be sent.
  await tovrin.inPage(
    "engine",
    "void (globalThis.woken = new Promise((done) => api.onPowerEvent(done)))",
  );
  // Only lines printed after this point count below, so reloads during the start don't matter.
  const before = tovrin.lines.length;
  await tovrin.shell.power("resume");
  expect(await tovrin.inPage("engine", "woken")).toMatchObject({ wakeRecoveryCompleted: true });
  expect(tovrin.lines.slice(before).filter((line) => /health failed|reload/.test(line))).toEqual(
    [],
  );
  // Each runs within its content policy.
  expect(tovrin.lines.filter((line) => line.includes("Content Security Policy"))).toEqual([]);
});

it("brings its font along to every page that shows text", async () => {
  // The promise yields the faces that match. If there are none, face is undefined and the
  // comparison fails, where a look at the rendered text might pass on a fallback font.
  const load = `document.fonts.load("500 14px Inter").then(([face]) => face?.status)`;
  for (const surface of RENDERER_SURFACES.filter((name) => name !== "engine")) {
    expect(await tovrin.inPage(surface, load)).toBe("loaded");
  }
});

it("finds the cue sounds where the engine looks for them", async () => {
  // An error resolves to 0 instead of leaving the promise open, so a missing sound fails the
  // comparison rather than hanging.
  const duration = await tovrin.inPage(
    "engine",
    `new Promise((resolve) => {
      const sound = new Audio("../../assets/sounds/start.wav");
      sound.onloadedmetadata = () => resolve(sound.duration);
      sound.onerror = () => resolve(0);
    })`,
  );
  expect(duration).toBeGreaterThan(0);
});

it("lets no page read the user's files", async () => {
  // If the fetch succeeded, the file's text would come back in place of the word.
  const read = `fetch("file:///etc/hostname").then((answer) => answer.text(), () => "refused")`;
  for (const surface of RENDERER_SURFACES)
    expect(await tovrin.inPage(surface, read)).toBe("refused");
});

it("carries commands to the engine and its state back", async () => {
  expect(await ask("main", 'api.invokeEngine("setDictationStatus", ["Hello", "idle"])')).toBe(
    '{"ok":true,"value":null}',
  );
  // A name that plain objects inherit: a lookup that didn't ask for own members would find a
  // function here.
  expect(await ask("main", 'api.invokeEngine("toString")')).toContain("Unknown engine command");
  await waitFor("the engine's state in the main page", async () =>
    (await ask("main", "api.getEngineState()")).includes('"statusText":"Hello"'),
  );
});

it("refuses what a page may not ask, and pages that are no longer what they were", async () => {
  expect(await ask("overlay", "api.getConfig()")).toContain("Untrusted renderer.");
  expect(await ask("main", 'api.saveConfig("everything")')).toContain("Malformed IPC payload.");
  expect(await ask("main", "api.saveConfig({ app: undefined })")).toContain(
    "Malformed IPC payload.",
  );
  // The same request from the same page is answered first, so the refusal below can only come from
  // the changed hash.
  expect(await ask("main", "api.getAuthState()")).toContain('"isAuthenticated":false');
  const elsewhere = `new Promise((noticed) => {
    location.hash = "elsewhere";
    setTimeout(noticed, 200);
  }).then(api.getAuthState)`;
  expect(await ask("main", elsewhere)).toContain("Untrusted renderer.");
});

it("keeps its pages where they are", async () => {
  const { url } = await tovrin.window("overlay");
  await tovrin.inPage("overlay", 'void (location.href = "http://127.0.0.1:1/")');
  await tovrin.inPage("overlay", 'void window.open("http://127.0.0.1:1/")');
  expect((await tovrin.window("overlay")).url).toBe(url);
  // As many windows as surfaces: window.open has added none.
  expect(await tovrin.shell.windows()).toHaveLength(RENDERER_SURFACES.length);
});

it("can tell where in the sources a place of a crash report lies", () => {
  const places = readdirSync(BUILT_SCRIPTS).flatMap((file) => {
    if (!file.endsWith(".js")) return [];
    // Splitting at the marker gives its place: for "a;\nb [page-crash]" the text before has two
    // lines, the last of them 2 long, hence "file.js:2:2", with columns counted from 0. A script
    // without the marker leaves `after` undefined and adds no place.
    const [before = "", after] = readFileSync(join(BUILT_SCRIPTS, file), "utf8").split(
      "[page-crash]",
    );
    const lines = before.split("\n");
    return after === undefined ? [] : [`${file}:${lines.length}:${lines.at(-1)?.length}`];
  });
  // A list of exactly one, so the marker must stand in just one of the built scripts.
  expect(places.map(findSourcePlace)).toEqual([
    expect.stringMatching(/^renderer\/ui\/page-crash-reporting\.ts:\d+:\d+$/),
  ]);
});
