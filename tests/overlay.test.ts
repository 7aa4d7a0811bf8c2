import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type DictationRun, startDictation } from "./harness/dictation.ts";
import { waitFor } from "./harness/start-shell.ts";

let run: DictationRun;
beforeAll(async () => {
  run = await startDictation();
});
afterAll(() => run?.stop());

const overlay = () => run.tovrin.window("overlay");
const inOverlay = <Answer>(code: string) => run.tovrin.inPage<Answer>("overlay", code);

/** Waits until the pill is in this phase, and on the screen. */
const seePill = (phase: string) =>
  waitFor(`the pill to be ${phase}`, async () => {
    const shown = await inOverlay(`document.querySelector(".overlay-root")?.dataset.phase`);
    return shown === phase && (await overlay()).visible;
  });

const showToast = (fields: object) =>
  run.tovrin.inPage("engine", `api.showDesktopNotification(${JSON.stringify(fields)})`);

it("leaves the screen around the mini bar to what lies below", async () => {
  await seePill("idle");
  const letsClicksThrough = async () => (await overlay()).ignoresMouse;
  await delay(500);
  expect(await letsClicksThrough()).toBe(true);

  await showToast({ title: "A toast that is wider than the pill", durationMs: 1200 });
  await seePill("toast");
  await waitFor("a way around the toast", letsClicksThrough);
  await seePill("idle");
  await delay(500);
  expect(await letsClicksThrough()).toBe(true);
});
