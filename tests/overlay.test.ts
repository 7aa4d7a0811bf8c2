/*
 * Drives a running application through its overlay page and checks what the pill shows, when it
 * lets the pointer through, and how it handles toasts, cancelling and trying again. The tests
 * share one run, started before them, and each leaves the pill idle for the next. Toasts are sent
 * from the engine page, the pointer is moved by the shell, and cloud answers are queued before the
 * step that needs them. What came of it is read from the overlay's DOM, its window, the clipboard,
 * the history or the text on the desktop.
 */
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { HistoryListItem } from "../src/shared/history/history-records.ts";
import { type DictationRun, startDictation } from "./harness/dictation.ts";
import { waitFor } from "./harness/start-shell.ts";

let run: DictationRun;
beforeAll(async () => {
  run = await startDictation();
});
// If startDictation fails, run is still undefined here, and the `?.` keeps that from adding a
// second error.
afterAll(() => run?.stop());

const overlay = () => run.tovrin.window("overlay");
const inOverlay = <Answer>(code: string) => run.tovrin.inPage<Answer>("overlay", code);

/** Waits until the pill is in this phase, and on the screen. */
const seePill = (phase: string) =>
  waitFor(`the pill to be ${phase}`, async () => {
    // The `?.` lets a page without its root count as "not yet" instead of throwing.
    const shown = await inOverlay(`document.querySelector(".overlay-root")?.dataset.phase`);
    return shown === phase && (await overlay()).visible;
  });

/**
 * JSON.stringify makes the fields a literal within the code that the page evaluates, so quotes in
 * a title do no harm.
 */
const showToast = (fields: object) =>
  run.tovrin.inPage("engine", `api.showDesktopNotification(${JSON.stringify(fields)})`);

it("leaves the screen around the mini bar to what lies below", async () => {
  await seePill("idle");
  const letsClicksThrough = async () => (await overlay()).ignoresMouse;
  // A fixed pause, not a waitFor: the clicks must still pass through once the pill has settled,
  // not just at one lucky moment.
  await delay(500);
  expect(await letsClicksThrough()).toBe(true);

  await showToast({ title: "A toast that is wider than the pill", durationMs: 1200 });
  await seePill("toast");
  await waitFor("a way around the toast", letsClicksThrough);
  await seePill("idle");
  await delay(500);
  expect(await letsClicksThrough()).toBe(true);
});

const atPill = async () => {
  const { x, y, width, height } = (await overlay()).bounds;
  // The middle of the window's width, 14 pixels above its lower edge: bounds of x 100, y 500,
  // width 400 and height 200 give (300, 686).
  return [x + width / 2, y + height - 14] as const;
};

it("lets a toast wait for a pointer that rests where it appears", async () => {
  await seePill("idle");
  await run.tovrin.shell.moveCursor(...(await atPill()));
  await showToast({ title: "Read me", durationMs: 1200 });
  await seePill("toast");
  // Longer than the toast's 1200 ms, so only the resting pointer can explain that it is still
  // there.
  await delay(2000);
  const phase = `document.querySelector(".overlay-root").dataset.phase`;
  expect(await inOverlay(phase)).toBe("toast");
  await run.tovrin.shell.moveCursor(0, 0);
  await seePill("idle");
});

it("copies the details of a failure, and then has done", async () => {
  const diagnosticText = "Code: provider_error";
  // With a minute to live the toast isn't about to run out by itself, so the idle pill below comes
  // of the copying.
  await showToast({ title: "Dictation failed", durationMs: 60_000, diagnosticText });
  await seePill("toast");
  await delay(600);
  const { id } = await overlay();
  await run.tovrin.shell.click(id, `[aria-label="Copy diagnostic details"]`);
  // A pointer left on the toast would hold it open, as the test before shows.
  await run.tovrin.shell.moveCursor(0, 0);
  await seePill("idle");
  expect(await run.tovrin.shell.clipboardText()).toBe(diagnosticText);
});

it("keeps the mode switcher under the pointer that has clicked the mini bar", async () => {
  await seePill("idle");
  // A press sooner than this may still be meant for the toast before.
  await delay(600);
  const { id } = await overlay();
  await run.tovrin.shell.hover(id, ".overlay-pill");
  await waitFor("the open mini bar", () =>
    inOverlay<boolean>(
      `document.querySelector(".overlay-root").dataset.idleLineExpanded === "true"`,
    ),
  );
  // This button is pressed in the opened bar, which is why the opening is awaited first.
  await run.tovrin.shell.click(id, `[data-overlay-action="start_transcription"]`);
  await seePill("recording");
  // The pointer doesn't move in this time; the switcher has to stay visible although the pill has
  // changed its phase beneath it.
  await delay(1500);
  const switcher = `document.querySelector(".overlay-mode-switcher")?.dataset.visible`;
  expect(await inOverlay(switcher)).toBe("true");
  await run.tovrin.shell.click(id, `[data-overlay-action="cancel"]`);
  await run.tovrin.shell.moveCursor(0, 0);
  await seePill("idle");
});

it("gives up a text that doesn't come, and keeps what was said", async () => {
  const readHistory = async () =>
    (await run.tovrin.inPage<{ items: HistoryListItem[] }>("main", "api.listHistory({})")).items;
  const before = (await readHistory()).length;
  await run.desktop.clearText();
  await seePill("idle");
  // Its page doesn't see this pointer leave again.
  await run.tovrin.shell.hover((await overlay()).id, ".overlay-pill");
  await delay(300);
  await run.tovrin.shell.moveCursor(0, 0);
  await delay(300);
  // Far longer than the steps that follow, so the pill is still processing when the cancel button
  // is clicked.
  run.cloud.script.answerNext({ transcript: "Much too late.", delayMs: 30_000 });
  await run.press();
  await seePill("recording");
  await delay(2000);
  await run.release();
  await seePill("processing");
  // Whoever goes on typing needs them.
  expect(await run.tovrin.shell.shortcuts()).toEqual([]);
  await delay(500);
  const { id } = await overlay();
  await run.tovrin.shell.hover(id, ".overlay-pill");
  await delay(300);
  await run.tovrin.shell.click(id, `[data-overlay-action="cancel"]`);
  await run.tovrin.shell.moveCursor(0, 0);
  await seePill("idle");
  const [entry] = await waitFor("the history entry", async () => {
    const entries = await readHistory();
    // False keeps waitFor going; once the list has grown it is returned whole, and its first item
    // is taken as the new entry.
    return entries.length > before && entries;
  });
  expect(entry).toMatchObject({ hasAudio: true });
  expect((await run.desktop.readText()).text).toBe("");
});

it("says that a failed recording is tried again, and writes its text", async () => {
  await run.desktop.clearText();
  const error = { code: "PROVIDER_FAILED", message: "The provider failed." };
  run.cloud.script.answerNext({ error });
  // The application then tries an upload.
  run.cloud.script.answerNext({ error });
  await run.press();
  await seePill("recording");
  await delay(2000);
  await run.release();
  await seePill("toast");
  // Queued only now that the toast is up, so neither of the failed attempts can take it. Its two
  // seconds leave time to see the processing phase and its words.
  run.cloud.script.answerNext({ transcript: "Heard in the end.", delayMs: 2000 });
  await run.tovrin.shell.click((await overlay()).id, `[data-overlay-action="toast_click"]`);
  await seePill("processing");
  expect(await inOverlay(`document.querySelector(".overlay-status").innerText`)).toBe(
    "Transcribing...",
  );
  expect((await run.waitForText()).text.trim()).toBe("Heard in the end.");
  await seePill("idle");
});
