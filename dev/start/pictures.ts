import { mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { RendererSurface } from "../../src/shared/ipc/surface-pages.ts";
import type { DictationRun } from "../../tests/harness/dictation.ts";
import { readShownPhases } from "../../tests/harness/spoken-dictation.ts";
import { waitFor } from "../../tests/harness/start-shell.ts";

const FOLDER = join(import.meta.dirname, "../../out/screenshots");
const INTO_SPEECH_MS = 2300;

/** What a newcomer wants to see of the main window, and a text by which each view is known to be there. */
const TABS = [
  ["dictation", "Latest"],
  ["meeting", "Start Meeting"],
  ["history", "Final Text"],
  ["settings", "Monthly usage"],
] as const;

const SETTLED = `Promise.all(document.getAnimations()
  .filter(({ effect }) => Number.isFinite(effect.getComputedTiming().endTime))
  .map(({ finished }) => finished.catch(() => {}))).then(() => {})`;

export function clearPictures(): void {
  rmSync(FOLDER, { recursive: true, force: true });
  mkdirSync(FOLDER, { recursive: true });
}

export const listPictures = () => `${FOLDER}: ${readdirSync(FOLDER).join(", ")}`;

export const photographDesktop = ({ desktop }: DictationRun) =>
  desktop.screenshot(join(FOLDER, "desktop.png"));

export async function photograph(
  { tovrin }: DictationRun,
  surface: RendererSurface,
  name: string,
): Promise<string> {
  const file = join(FOLDER, `${name}.png`);
  await tovrin.inPage(surface, SETTLED);
  await tovrin.screenshot(surface, file);
  return file;
}

/** Some phases pass too quickly for a picture, and are left out rather than shown wrong. */
export async function photographPill(run: DictationRun, timeoutMs: number): Promise<void> {
  for (const phase of ["starting", "recording", "processing", "idle"]) {
    const hasCome = async () => (await readShownPhases(run)).includes(phase);
    await waitFor(`the pill's phase "${phase}"`, hasCome, timeoutMs);
    if (phase === "recording") await delay(INTO_SPEECH_MS);
    const file = await photograph(run, "overlay", `pill-${phase}`);
    if ((await readShownPhases(run)).at(-1) !== phase) rmSync(file);
  }
}

async function waitForText({ tovrin }: DictationRun, text: string): Promise<void> {
  const isShown = `document.body.innerText.includes(${JSON.stringify(text)})`;
  await waitFor(`"${text}" in the window`, () => tovrin.inPage<boolean>("main", isShown));
}

/** Ends where a newcomer begins: nobody is signed in afterwards. */
export async function photographMainWindow(run: DictationRun): Promise<void> {
  const { id } = await run.tovrin.window("main");
  for (const [tab, text] of TABS) {
    await run.tovrin.shell.click(id, `#tab-${tab}`);
    await waitForText(run, text);
    await photograph(run, "main", `main-${tab}`);
  }
  await run.tovrin.inPage("main", "api.authSignOut()");
  await waitForText(run, "Create account");
  await photograph(run, "main", "main-welcome");
}
