// A working day in fast motion, with faults: node_modules/.bin/node script/long-day.ts [MINUTES] [SEED]
// Fails when a spoken text got lost, came twice or out of order, or when a process was left behind.

import { liveLongDay } from "../dev/long-day/live-long-day.ts";

const [minutes = 10, seed = Date.now() % 100_000] = process.argv.slice(2).map(Number);
const startedAtMs = Date.now();
const log = (line: string) => {
  const seconds = ((Date.now() - startedAtMs) / 1000).toFixed(1);
  console.log(`${seconds.padStart(7)} ${line}`);
};

log(`${minutes} minutes, seed ${seed}`);
const report = await liveLongDay(seed, minutes * 60_000, log);
console.log(JSON.stringify(report, null, 2));
if (report.problems.length > 0) process.exitCode = 1;
