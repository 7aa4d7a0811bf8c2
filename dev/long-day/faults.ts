/*
 * Makes the weighted faults of a long day and the one function that ends them. Faults with a
 * duration leave their undoing in `healers`, refusals and broken answers wait in the cloud's
 * script or in `moods` until used, and lost connections are known only by the time they end.
 * `heal` runs the first, empties the second and returns that time, which its caller has to wait
 * for.
 */
import { execFile } from "node:child_process";
import { DatabaseSync } from "node:sqlite";
import { promisify } from "node:util";
import { CLOUD_PATHS } from "../../src/shared/cloud/protocol.ts";
import type { RendererSurface } from "../../src/shared/ipc/surface-pages.ts";
import { commandOf, findTree } from "../bench/process-tree.ts";
import type { ScriptedAnswer } from "../cloud/scripted.ts";
import type { DayRun } from "./day-run.ts";
import type { Act } from "./uses.ts";

const runCommand = promisify(execFile);

const REFUSED_PATHS = [CLOUD_PATHS.session, CLOUD_PATHS.realtime, CLOUD_PATHS.audio];
const CONNECTION_LOST_MS = [200, 4000] as const;
const OFFLINE_MS = [200, 8000] as const;
const FAULT_MS = [300, 6000] as const;

/** What may go wrong. `heal` ends all that still does, and answers when nothing is lost any more. */
export function createFaults({ chance, cloud, historyFile, moods }: DayRun) {
  let healers: (() => void)[] = [];
  let onlineAtMs = 0;

  /** A fault that ends by itself, or with the round. */
  async function forAWhile(begin: () => void, end: () => void): Promise<void> {
    begin();
    const timer = setTimeout(end, chance.between(FAULT_MS));
    // The healer stays listed after the timer has fired, so `end` may run twice and must bear it.
    healers.push(() => {
      clearTimeout(timer);
      end();
    });
  }

  async function lose(
    connection: (durationMs: number) => void,
    range: readonly [number, number],
  ): Promise<void> {
    const durationMs = chance.between(range);
    // A short loss during a longer one must not bring the end forward: 300 ms begun within 5000 ms
    // leaves the later time standing.
    onlineAtMs = Math.max(onlineAtMs, Date.now() + durationMs);
    connection(durationMs);
  }

  async function refuse(): Promise<void> {
    const status = chance.pick([401, 429, 500, 502, 503]);
    const times = chance.pick([1, 2, 4]);
    cloud.script.refuseNext({ path: chance.pick(REFUSED_PATHS), status, times });
  }

  async function breakAnswer(): Promise<void> {
    const error = { code: "unavailable", message: "Out of order." };
    const breakAfterEvents = chance.pick([0, 1, 2]);
    // One entry spoils one answer, as each answer shifts the next mood off the list.
    moods.push(chance.pick<ScriptedAnswer>([{ breakAfterEvents }, { error }]));
  }

  function silenceService(): Promise<void> {
    const mood = chance.pick(["silent", "hangs"] as const);
    const set = (value: boolean) => () => {
      cloud.script[mood] = value;
    };
    return forAWhile(set(true), set(false));
  }

  async function crash(run: DayRun, surface: RendererSurface): Promise<void> {
    await run.untilNoSlip();
    // Read after the wait, since a restart may have put another Tovrin in its place.
    const { tovrin } = run;
    await tovrin.shell.crash((await tovrin.window(surface)).id);
  }

  async function killHelper(run: DayRun, name: string): Promise<void> {
    await run.untilNoSlip();
    const tree = findTree(Number(run.tovrin.process.pid));
    const pid = tree.find((candidate) => commandOf(candidate).includes(name));
    if (pid) process.kill(pid, "SIGKILL");
  }

  async function restart(run: DayRun, end: () => unknown): Promise<void> {
    // This ends the faults of other steps too, so that a lock on the history, for one, does not
    // last into the next start.
    heal();
    await run.restart(async () => {
      // Only now: somebody else may have begun to speak while this one waited for its turn.
      await run.untilNoSlip();
      await end();
    });
  }

  function lockHistory(): Promise<void> {
    const other = new DatabaseSync(historyFile);
    // The write lock is taken at once, without a write, and closing the connection gives it up.
    return forAWhile(
      () => other.exec("BEGIN IMMEDIATE"),
      () => other.isOpen && other.close(),
    );
  }

  // `tovrin` is taken once, so the limit is lifted from the same process that got it, even after a
  // restart.
  function fillDisk({ tovrin }: DayRun): Promise<void> {
    const limitFiles = (bytes: string) => () => {
      // The colon at the end sets the soft limit alone; the hard one stays, so the soft one can be
      // raised again.
      const command = ["--pid", `${tovrin.process.pid}`, `--fsize=${bytes}:`];
      // It may have ended meanwhile.
      runCommand("prlimit", command).catch(() => {});
    };
    return forAWhile(limitFiles("0"), limitFiles("unlimited"));
  }

  function heal(): number {
    for (const healer of healers) healer();
    healers = [];
    moods.length = 0;
    for (const path of REFUSED_PATHS) while (cloud.script.takeRefusal(path));
    // This may be 0 or long past, when no connection is lost.
    return onlineAtMs;
  }

  // The number is a weight: the weights add up to 19, so a lost connection comes up in 3 of 19
  // draws.
  const faults: readonly Act[] = [
    ["lost connection", 3, () => lose(cloud.dropSocketsFor, CONNECTION_LOST_MS)],
    ["offline", 2, () => lose(cloud.goOfflineFor, OFFLINE_MS)],
    ["refusal", 3, refuse],
    ["broken answer", 2, breakAnswer],
    ["silent service", 1, silenceService],
    ["killed engine page", 1, (run) => crash(run, "engine")],
    ["killed page", 1, (run) => crash(run, chance.pick(["overlay", "overlay-preview", "main"]))],
    ["killed key listener", 1, (run) => killHelper(run, "global-key-listener")],
    ["killed local recogniser", 1, (run) => killHelper(run, "local-asr-runtime")],
    ["killed controller", 1, (run) => restart(run, () => run.tovrin.process.kill("SIGKILL"))],
    ["quit", 1, (run) => restart(run, run.tovrin.shell.quit)],
    ["locked history", 1, lockHistory],
    ["full disk", 1, fillDisk],
  ];
  return { faults, heal };
}
