import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { waitFor } from "../../tests/harness/start-shell.ts";
import { commandOf, findTree, measureMemoryMb } from "../bench/process-tree.ts";
import { createChance } from "./chance.ts";
import { startDayRun } from "./day-run.ts";
import { createFaults } from "./faults.ts";
import {
  type Ending,
  findEnding,
  firstRequestId,
  isGoodEnding,
  isWordForWord,
  readNumbers,
  type SpokenText,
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
const SHOWN_TOAST = `document.querySelector(".overlay-toast-title")?.textContent ?? ""`;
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
  /** What the toasts of this round were called. */
  const told = new Set<string>();
  let isOver = false;
  async function readToasts(): Promise<void> {
    while (!isOver) {
      const title = await run.inPage<string>("overlay", SHOWN_TOAST).catch(() => "");
      if (title) told.add(title);
      await delay(LOOK_AT_TOASTS_MS);
    }
  }
  /** Texts of earlier rounds that must not be written any more. */
  const settled = new Set<number>();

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

  /** Whoever misses a text must have been told that it isn't where it was meant to be. */
  async function checkTold(endings: readonly Ending[]): Promise<void> {
    const missed = endings.filter((ending) => MISSED.includes(ending));
    if (missed.length === 0) return;
    await waitFor("a toast", () => told.size > 0, TOAST_TIMEOUT_MS).catch(() =>
      complain(`nobody was told of what was ${missed.join(", ")}`),
    );
  }

  /** What isn't read comes back, and would count as the next round's. */
  async function dismissToasts(): Promise<void> {
    do {
      told.clear();
      await run.inPage("overlay", DISMISS_TOAST).catch(() => {});
      await delay(2 * LOOK_AT_TOASTS_MS);
    } while (told.size > 0);
  }

  function checkWritten(name: string, text: string): void {
    if (!isWordForWord(text))
      complain(`not as it was said: ${JSON.stringify(text)} in the ${name}`);
    const written = readNumbers(text);
    const late = written.filter((number) => settled.has(number));
    if (late.length > 0) complain(`written once more, or though canceled: ${late}`);
    const inTurn = spoken.filter(({ isRetried, number }) => !isRetried && written.includes(number));
    const order = inTurn.map(({ number }) => number);
    const found = written.filter((number) => order.includes(number));
    if (`${order}` !== `${found}`) complain(`out of order: ${found}, spoken as ${order}`);
  }

  /** Ends all faults, and looks where each text has ended. */
  async function settle(): Promise<void> {
    // Whoever was not heard at first, and spoke hands-free, may be heard by now.
    if (await run.findListening()) await run.strike("ctrl", "super");
    await delay(Math.max(0, heal() - Date.now()));
    // Only then does the history take what was said before a sign-out.
    await run.signInAgain();
    const deadline = Date.now() + SETTLE_TIMEOUT_MS;
    const isWell = async () => (await readEndings()).every(({ ending }) => isGoodEnding(ending));
    do {
      while (!(await isWell()) && Date.now() < deadline) await delay(250);
      await delay(LATE_TEXT_MS);
    } while (!(await isWell()) && Date.now() < deadline);
    const endings = await readEndings();
    for (const { text, ending } of endings) {
      count(report.endings, ending);
      if (isGoodEnding(ending)) continue;
      writeFileSync(join(run.home, `${text.requestId}.log`), linesOfRound().join("\n"));
      complain(`${ending}: ${text.requestId}, remark ${text.number}${text.story}`);
    }
    await checkTold(endings.map(({ ending }) => ending));
    await dismissToasts();
    for (const window of windows) checkWritten(window.name, await window.readText());
    for (const number of await readNumbersWritten()) settled.add(number);
    // What had failed before it was cancelled can be asked for again.
    const stored = new Set(run.readStored().map((entry) => firstRequestId(entry.requestId)));
    for (const { isCanceled, number, requestId } of spoken) {
      if (isCanceled && !stored.has(requestId)) settled.add(number);
    }
    spoken.length = 0;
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
