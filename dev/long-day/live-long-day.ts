import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { DOUBLE_TAP_LATCH_MS } from "../../src/main/hotkeys/gestures.ts";
import { waitFor } from "../../tests/harness/start-shell.ts";
import { commandOf, findTree, measureMemoryMb } from "../bench/process-tree.ts";
import { createChance } from "./chance.ts";
import { startDayRun } from "./day-run.ts";
import { createFaults } from "./faults.ts";
import {
  type Ending,
  findEnding,
  isGoodEnding,
  isWordForWord,
  readNumbers,
  type SpokenText,
  sentenceOf,
} from "./spoken-texts.ts";
import { type Act, listUses } from "./uses.ts";

const STEPS = [3, 4, 5, 6, 7, 8];
const SHARE_OF_FAULTS = 0.4;
/** Of all rounds: there the next thing begins beside the last one. */
const SHARE_HURRIED = 0.5;
const HURRY_MS = [0, 1500] as const;
/** Of all dictations in a row. */
const SHARE_INTERRUPTED = 0.2;
const SETTLE_TIMEOUT_MS = 75_000;
/** What is kept may be on its way all the same, after another try. */
const LATE_TEXT_MS = 2500;
const PLAIN_TIMEOUT_MS = 30_000;
const DISMISS_TOAST = `document.querySelector('[data-overlay-action="toast_dismiss"]')?.click()`;
const LOOK_AT_TOASTS_MS = 300;
const MISSED: readonly Ending[] = ["left on the clipboard", "kept with a reason"];
/** What is told may wait for what was told before. */
const TOAST_TIMEOUT_MS = 15_000;
const LEFT_ON_CLIPBOARD = "[paste] Falling back to clipboard";

type Counts = Record<string, number>;

/** A working day in fast motion: rounds of mixed use, mixed with faults, each with a look at its texts. */
export async function liveLongDay(seed: number, durationMs: number, log: (line: string) => void) {
  const report = {
    rounds: 0,
    uses: {} as Counts,
    faults: {} as Counts,
    endings: {} as Counts,
    /** Keys that found nobody who listened, right after a fault. */
    unheard: 0,
    memoryMb: [] as number[],
    problems: [] as string[],
  };
  const complain = (problem: string) => {
    report.problems.push(`round ${report.rounds}: ${problem}`);
    log(`  PROBLEM ${problem}`);
  };
  const chance = createChance(seed);
  const run = await startDayRun(chance, complain);
  const { spoken, windows } = run;
  log(`with the keyboard "${run.keyboard}"`);
  const { faults, heal } = createFaults(run);
  const uses = listUses(async () => {
    if (chance() < SHARE_INTERRUPTED) await perform(report.faults, faults);
  });
  let isOver = false;
  async function readToasts(): Promise<void> {
    while (!isOver) {
      await run.lookAtToast().catch(() => {});
      await delay(LOOK_AT_TOASTS_MS);
    }
  }
  /** Texts of earlier rounds that must not be written any more, and why. */
  const settled = new Map<number, string>();

  const count = (counts: Counts, name: string) => {
    counts[name] = (counts[name] ?? 0) + 1;
  };

  async function perform(counts: Counts, acts: readonly Act[]): Promise<void> {
    const [name, , act] = chance.pick(acts.flatMap((one) => Array<Act>(one[1]).fill(one)));
    count(counts, name);
    run.story += `, ${name}`;
    log(`  ${name}`);
    try {
      await act(run);
    } catch (error) {
      // A page that was just killed can't be told anything: the round's end shows what it cost.
      log(`  (${name}: ${String(error).slice(0, 160)})`);
    }
  }

  const readNumbersWritten = async () =>
    (await Promise.all(windows.map((window) => window.readText()))).flatMap(readNumbers);

  let linesBefore = 0;
  const linesOfRound = () => run.lines.slice(linesBefore);

  async function readEndings(): Promise<{ text: SpokenText; ending: Ending }[]> {
    const written = await readNumbersWritten();
    const stored = run.readStored();
    // The user is told so, when keys were held for long that no key listener had seen.
    const isAnyOnClipboard = linesOfRound().some((line) => line.includes(LEFT_ON_CLIPBOARD));
    return spoken.map((text) => ({
      text,
      ending: findEnding(text, written, stored, isAnyOnClipboard),
    }));
  }

  function complainOf({ number, requestId, story }: SpokenText, problem: string): void {
    writeFileSync(join(run.home, `${requestId}.log`), linesOfRound().join("\n"));
    const since = run.story.slice(story.length);
    complain(`${problem}: ${requestId}, remark ${number}${story}, then spoken${since}`);
  }

  /** Whoever misses a text must have been told so, and anew when they have asked for it once more. */
  async function checkTold(missed: readonly SpokenText[]): Promise<void> {
    const findUntold = () => missed.filter((text) => run.toldAtMs <= text.triedAgainAtMs);
    await waitFor("a toast", () => findUntold().length === 0, TOAST_TIMEOUT_MS).catch(() => {
      for (const text of findUntold()) complainOf(text, "nobody was told that it isn't written");
    });
  }

  /** What isn't read comes back, and would count as the next round's. */
  async function dismissToasts(): Promise<void> {
    do {
      await run.inPage("overlay", DISMISS_TOAST).catch(() => {});
      run.toldAtMs = 0;
      await delay(2 * LOOK_AT_TOASTS_MS);
    } while (run.toldAtMs > 0);
  }

  let unheardBefore = 0;
  /** Whoever gave up too early may be heard after all, with what the microphone's file says. */
  function isAsSaid(text: string): boolean {
    if (run.unheardCount === unheardBefore) return isWordForWord(text);
    return readNumbers(text).every((number) => text.includes(sentenceOf(number)));
  }

  function checkWritten(name: string, text: string): void {
    if (!isAsSaid(text))
      complain(`not as it was said: ${JSON.stringify(text)} in the ${name}${run.story}`);
    const written = readNumbers(text);
    const late = written.filter((number) => settled.has(number));
    for (const number of late) complain(`remark ${number} is written, but ${settled.get(number)}`);
    const inTurn = spoken.filter(({ isRetried, number }) => !isRetried && written.includes(number));
    const order = inTurn.map(({ number }) => number);
    const found = written.filter((number) => order.includes(number));
    if (`${order}` !== `${found}`) {
      complain(`out of order: ${found}, spoken as ${order}${run.story}`);
    }
  }

  /** Ends all faults, and looks where each text has ended. */
  async function settle(): Promise<void> {
    await delay(Math.max(0, heal() - Date.now()));
    // Only then does the history take what was said before a sign-out.
    await run.signInAgain();
    const deadline = Date.now() + SETTLE_TIMEOUT_MS;
    // Another try may still bring a text that has failed.
    const isWell = async () =>
      !(await run.isBusy()) && (await readEndings()).every(({ ending }) => isGoodEnding(ending));
    do {
      while (!(await isWell()) && Date.now() < deadline) {
        // Sooner, a slip of the key and this press would be a double tap, which goes on hands-free.
        await delay(2 * DOUBLE_TAP_LATCH_MS);
        // Whoever was not heard at first, and spoke hands-free, may be heard by now.
        if (await run.findListening()) await run.strike("ctrl", "super");
      }
      await delay(LATE_TEXT_MS);
    } while (!(await isWell()) && Date.now() < deadline);
    const endings = await readEndings();
    for (const { text, ending } of endings) {
      count(report.endings, ending);
      if (!isGoodEnding(ending)) complainOf(text, ending);
    }
    if (await run.isBusy()) complain(`something is on its way for ever${run.story}`);
    await checkTold(endings.flatMap(({ text, ending }) => (MISSED.includes(ending) ? text : [])));
    await dismissToasts();
    for (const window of windows) checkWritten(window.name, await window.readText());
    for (const { isCanceled, number } of spoken) {
      if (isCanceled) settled.set(number, `was canceled in round ${report.rounds}`);
    }
    for (const number of await readNumbersWritten()) {
      settled.set(number, `stood there already in round ${report.rounds}`);
    }
    spoken.length = 0;
    unheardBefore = run.unheardCount;
    linesBefore = run.lines.length;
    for (const window of windows) await window.clear();
    await windows[0].focus();
  }

  async function dictatePlainly(): Promise<void> {
    run.story = ", plainly";
    await run.signInAgain();
    await run.inPage("copilot-panel", "api.copilotChatClosePanel()").catch(() => {});
    // A page that was killed a moment ago may take some seconds to be back.
    const text = (await run.dictate()) ?? (await run.dictate());
    if (!text) return complain("a plain dictation was not heard");
    const isWritten = async () => (await readNumbersWritten()).includes(text.number);
    await waitFor("the text", isWritten, PLAIN_TIMEOUT_MS).catch(() =>
      complain(`a plain dictation was not written: ${text.requestId}`),
    );
  }

  function checkMachine(): void {
    const root = Number(run.tovrin.process.pid);
    const encoders = findTree(root).filter((pid) => /^\S*ffmpeg /.test(commandOf(pid)));
    if (encoders.length > 0) complain(`${encoders.length} FFmpeg still run`);
    report.memoryMb.push(Math.round(measureMemoryMb(root)));
  }

  try {
    void readToasts();
    const endsAtMs = Date.now() + durationMs;
    while (Date.now() < endsAtMs) {
      report.rounds += 1;
      log(`round ${report.rounds}`);
      run.story = "";
      const isHurried = chance() < SHARE_HURRIED;
      const steps: Promise<void>[] = [];
      for (let left = chance.pick(STEPS); left > 0; left -= 1) {
        const isFault = chance() < SHARE_OF_FAULTS;
        const step = isFault ? perform(report.faults, faults) : perform(report.uses, uses);
        steps.push(step);
        await (isHurried ? Promise.race([step, delay(chance.between(HURRY_MS))]) : step);
      }
      await Promise.all(steps);
      await settle();
      await dictatePlainly();
      await settle();
      checkMachine();
    }
    await run.endTovrin(run.tovrin.shell.quit);
  } finally {
    isOver = true;
    heal();
    await run.stop({ keepsHome: report.problems.length > 0 });
    if (report.problems.length > 0) log(`The folder of this day stays: ${run.home}`);
  }
  return { ...report, unheard: run.unheardCount };
}
