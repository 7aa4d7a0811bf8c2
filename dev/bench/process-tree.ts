import { readdirSync, readFileSync } from "node:fs";

const NANOSECONDS_PER_MS = 1e6;
const KB_PER_MB = 1024;

function read(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    // It has ended since it was listed.
    return "";
  }
}

function parentOf(pid: number): number {
  const stat = read(`/proc/${pid}/stat`);
  return Number(stat.slice(stat.lastIndexOf(")") + 2).split(" ")[1]);
}

/** A process and all that descend from it. */
export function findTree(root: number): number[] {
  const children = new Map<number, number[]>();
  for (const name of readdirSync("/proc")) {
    const pid = Number(name);
    if (!pid) continue;
    const parent = parentOf(pid);
    children.set(parent, [...(children.get(parent) ?? []), pid]);
  }
  const tree = [root];
  for (const pid of tree) tree.push(...(children.get(pid) ?? []));
  return tree;
}

export const commandOf = (pid: number): string =>
  read(`/proc/${pid}/cmdline`).replaceAll("\0", " ");

/** Memory that the tree takes from the machine; what processes share counts once. */
export function measureMemoryMb(root: number): number {
  const sizes = findTree(root).map((pid) =>
    Number(/^Pss: +(\d+)/m.exec(read(`/proc/${pid}/smaps_rollup`))?.[1] ?? 0),
  );
  return sizes.reduce((sum, size) => sum + size, 0) / KB_PER_MB;
}

/** Time on a processor so far, and how often a thread got one: each is a wake-up, or a long run cut. */
function readWork(pids: readonly number[]): { busyMs: number; turns: number } {
  let [busyMs, turns] = [0, 0];
  for (const pid of pids) {
    let threads: string[] = [];
    try {
      threads = readdirSync(`/proc/${pid}/task`);
    } catch {
      continue;
    }
    for (const thread of threads) {
      const [busyNs = 0, , count = 0] = read(`/proc/${pid}/task/${thread}/schedstat`)
        .split(" ")
        .map(Number);
      busyMs += busyNs / NANOSECONDS_PER_MS;
      turns += count;
    }
  }
  return { busyMs, turns };
}

interface Load {
  /** Of one core. */
  percent: number;
  turnsPerSecond: number;
}

/** The load of some processes from now on; the answer ends one stretch and begins the next. */
export function watchLoad(findPids: () => readonly number[]): () => Load {
  const pids = findPids();
  let before = readWork(pids);
  let beforeMs = performance.now();
  return () => {
    const now = readWork(pids);
    const nowMs = performance.now();
    const passedMs = nowMs - beforeMs;
    const load = {
      percent: (100 * (now.busyMs - before.busyMs)) / passedMs,
      turnsPerSecond: (1000 * (now.turns - before.turns)) / passedMs,
    };
    before = now;
    beforeMs = nowMs;
    return load;
  };
}
