import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { RENDERER_SURFACES } from "../../src/shared/ipc/surface-pages.ts";
import { type ShellRun, startShell } from "../../tests/harness/start-shell.ts";
import { startTovrin, type TovrinRun } from "../../tests/harness/start-tovrin.ts";
import type { BenchRun } from "./dictations.ts";
import { commandOf, findTree, measureMemoryMb, watchLoad } from "./process-tree.ts";
import type { Row } from "./table.ts";

const SETTLE_MS = 4000;
/** By then the browser has collected the garbage of what went before. */
const MEMORY_SETTLE_MS = 30_000;
const STRETCH_MS = 1000;
const BARE = "the bare shell, five empty pages";
const BARE_READY = "bare shell ready";
const BARE_SHELL = `import { app, BrowserWindow } from "electron";
app.whenReady().then(() => {
  const pages = Array.from({ length: ${RENDERER_SURFACES.length} }, () => {
    const window = new BrowserWindow();
    return window.loadURL("data:text/html,<title>Empty</title>");
  });
  Promise.all(pages).then(() => console.log("${BARE_READY}", Math.round(performance.now())));
});`;

export const pidOf = ({ process }: ShellRun): number => process.pid ?? 0;

function createBareApp(): { start: () => ShellRun; remove: () => void } {
  const folder = mkdtempSync(join(tmpdir(), "tovrin-bare-"));
  const manifest = { name: "bare", version: "1.0.0", type: "module", main: "main.js" };
  writeFileSync(join(folder, "package.json"), JSON.stringify(manifest));
  writeFileSync(join(folder, "main.js"), BARE_SHELL);
  return { start: () => startShell(folder), remove: () => rmSync(folder, { recursive: true }) };
}

/** Milliseconds since the process began, as the line says itself. */
async function readMoment(run: ShellRun, line: string, pattern: RegExp): Promise<number> {
  return Number(pattern.exec(await run.waitForLine(line, 60_000))?.[1]);
}

const readStage = (run: TovrinRun, stage: string) =>
  readMoment(run, `"stage":"${stage}"`, /"elapsedMs":(\d+)/);

/** Each start has a home of its own, as after an installation. */
export async function compareStarts(
  env: BenchRun["desktop"]["env"],
  count: number,
): Promise<Row[]> {
  const hotkey: number[] = [];
  const interactive: number[] = [];
  const bare: number[] = [];
  const bareApp = createBareApp();
  for (let i = 0; i < count; i += 1) {
    const tovrin = startTovrin({ env });
    hotkey.push(await readStage(tovrin, "hotkey-ready"));
    interactive.push(await readStage(tovrin, "main-ui-interactive"));
    await tovrin.stop();
    const shell = bareApp.start();
    bare.push(await readMoment(shell, BARE_READY, /(\d+)$/));
    await shell.stop();
  }
  bareApp.remove();
  const against = { unit: "ms", against: BARE, againstValues: bare } as const;
  return [
    { what: "Start to the hotkey working", values: hotkey, target: "+300", ...against },
    { what: "Start to a usable main window", values: interactive, ...against },
  ];
}

/** Before anybody has used it. */
export async function compareFreshMemory(env: BenchRun["desktop"]["env"]): Promise<Row> {
  const bareApp = createBareApp();
  const tovrin = startTovrin({ env });
  const bare = bareApp.start();
  await tovrin.waitForLine('"stage":"copilot-panel-warm-started"', 60_000);
  await bare.waitForLine(BARE_READY);
  await delay(2 * SETTLE_MS);
  const values = [measureMemoryMb(pidOf(tovrin))];
  const againstValues = [measureMemoryMb(pidOf(bare))];
  await Promise.all([tovrin.stop(), bare.stop()]);
  bareApp.remove();
  const what = "Memory after a start";
  return { what, unit: "MB", values, target: "+60", against: BARE, againstValues };
}

export async function sample<Value>(count: number, read: () => Value): Promise<Value[]> {
  const values: Value[] = [];
  for (let i = 0; i < count; i += 1) {
    await delay(STRETCH_MS);
    values.push(read());
  }
  return values;
}

/** The process that draws a page: the one that works when the page is kept busy. */
async function findPageProcess(
  app: ShellRun,
  runInPage: (code: string) => Promise<unknown>,
): Promise<number> {
  const pages = findTree(pidOf(app)).filter((pid) => commandOf(pid).includes("--type=renderer"));
  const watches = pages.map((pid) => ({ pid, read: watchLoad(() => [pid]) }));
  await runInPage("for (const end = performance.now() + 400; performance.now() < end; );");
  const loads = watches.map(({ pid, read }) => ({ pid, ...read() }));
  return loads.reduce((busiest, next) => (next.percent > busiest.percent ? next : busiest)).pid;
}

const findOverlayProcess = ({ tovrin }: BenchRun) =>
  findPageProcess(tovrin, (code) => tovrin.inPage("overlay", code));

export async function compareAtRest(run: BenchRun, count: number): Promise<Row[]> {
  const bareApp = createBareApp();
  const bare = bareApp.start();
  await bare.waitForLine(BARE_READY);
  const [emptyPage] = await bare.shell.windows();
  const pages = [
    await findOverlayProcess(run),
    await findPageProcess(bare, (code) => bare.shell.evaluate(emptyPage?.id ?? 0, code)),
  ];
  await delay(SETTLE_MS);
  const watches = [
    ...[run.tovrin, bare].map((app) => watchLoad(() => findTree(pidOf(app)))),
    ...pages.map((pid) => watchLoad(() => [pid])),
  ];
  const loads = await sample(count, () => watches.map((read) => read()));
  const pick = (index: number, name: "percent" | "turnsPerSecond") =>
    loads.map((load) => load[index]?.[name] ?? Number.NaN);
  const memory = [measureMemoryMb(pidOf(run.tovrin))];
  const bareMemory = [measureMemoryMb(pidOf(bare))];
  await bare.stop();
  bareApp.remove();
  const against = BARE;
  return [
    {
      what: "At rest: processor, of one core",
      unit: "%",
      values: pick(0, "percent"),
      target: "1",
      against,
      againstValues: pick(1, "percent"),
    },
    {
      what: "At rest: processor for the overlay's page",
      unit: "%",
      values: pick(2, "percent"),
      against: "the empty page",
      againstValues: pick(3, "percent"),
    },
    {
      what: "At rest: wake-ups",
      unit: "/s",
      values: pick(0, "turnsPerSecond"),
      against,
      againstValues: pick(1, "turnsPerSecond"),
    },
    {
      what: "Memory after some use",
      unit: "MB",
      values: memory,
      against,
      againstValues: bareMemory,
    },
  ];
}

export async function compareWhileRecording(run: BenchRun, count: number): Promise<Row[]> {
  const overlay = await findOverlayProcess(run);
  await run.desktop.clearText();
  await run.press();
  await delay(SETTLE_MS / 2);
  const readOverlay = watchLoad(() => [overlay]);
  const readAll = watchLoad(() => findTree(pidOf(run.tovrin)));
  const loads = await sample(count, () => [readOverlay().percent, readAll().percent] as const);
  await run.release();
  await run.waitForText();
  return [
    {
      what: "Recording: processor for the overlay's page",
      unit: "%",
      values: loads.map(([percent]) => percent),
      target: "3",
      against: "the whole application",
      againstValues: loads.map(([, percent]) => percent),
    },
  ];
}

const readMemory = (run: BenchRun): number => measureMemoryMb(pidOf(run.tovrin));

export async function compareMemory(
  row: Pick<Row, "what" | "target">,
  run: BenchRun,
  work: () => Promise<unknown>,
): Promise<Row> {
  await delay(MEMORY_SETTLE_MS);
  const before = readMemory(run);
  await work();
  await delay(MEMORY_SETTLE_MS);
  const values = [readMemory(run)];
  return { ...row, unit: "MB", values, against: "before", againstValues: [before] };
}
