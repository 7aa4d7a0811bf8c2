/*
 * Starts the application once and lets the tests share that run: its pages must render within
 * their policy, the engine must load a cue sound, and quitting must end the process. The quitting
 * test has to stay last, because the others need a living application.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { waitFor } from "./harness/start-shell.ts";
import { startTovrin, type TovrinRun } from "./harness/start-tovrin.ts";

let run: TovrinRun;

beforeAll(async () => {
  run = startTovrin();
  await run.waitForLine('"hotkey-ready"');
  await run.waitForLine('"main-ui-interactive"');
});
afterAll(() => run.stop());

test("every page of the start runs within its content policy", async () => {
  for (const surface of ["engine", "main", "overlay", "overlay-preview"] as const) {
    await waitFor(`the ${surface} page`, () =>
      run.inPage<boolean>(surface, "document.querySelector('#root')?.childElementCount > 0"),
    );
  }
  expect(run.lines.filter((line) => line.includes("Content Security Policy"))).toEqual([]);
});

test("cue sounds lie where the engine looks for them", async () => {
  // The path is resolved against the engine page's own address. A load error answers 0, so the
  // expectation fails rather than the promise hanging.
  const duration = await run.inPage(
    "engine",
    `new Promise((resolve) => {
      const sound = new Audio("../../assets/sounds/start.wav");
      sound.onloadedmetadata = () => resolve(sound.duration);
      sound.onerror = () => resolve(0);
    })`,
  );
  expect(duration).toBeGreaterThan(0);
});

test("quitting ends the application and all that it started", async () => {
  await run.shell.quit();
  expect(await run.exited).toBe(0);
  await run.stop();
});
