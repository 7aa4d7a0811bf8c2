import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as delay } from "node:timers/promises";
import { waitFor } from "../../tests/harness/start-shell.ts";
import { type BenchRun, dictateOnce } from "./dictations.ts";
import type { Row } from "./table.ts";

const DATABASE = ".config/Tovrin-Desktop-Dev/history-v7.sqlite";
const SETTLE_MS = 1000;

/** Years of heavy use, a minute apart. */
const ADD_REQUESTS = `INSERT INTO request_runs
    (request_id, mode, status, started_at, duration_ms, audio_duration_ms, final_text, original_text)
  WITH RECURSIVE requests(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM requests WHERE n < 100000)
  SELECT 'bench-' || n, 'dictation', 'success',
    strftime('%Y-%m-%dT%H:%M:%fZ', 'now', -n || ' minutes'), 900, 6000,
    'Could you please send me the numbers of last week before we meet on Thursday?',
    'could you please send me the numbers of last week before we meet on thursday'
  FROM requests`;

/** From the click on the tab to the frame after the one that has the rows. */
const OPEN_HISTORY = `(async () => {
  const startedAtMs = performance.now();
  document.querySelector("#tab-history").click();
  do await new Promise(requestAnimationFrame);
  while (!document.querySelector("#view-history li"));
  await new Promise(requestAnimationFrame);
  return performance.now() - startedAtMs;
})()`;

async function openHistory({ tovrin }: BenchRun): Promise<number> {
  await tovrin.shell.reloadWindow((await tovrin.window("main")).id);
  await waitFor("the main window", () =>
    tovrin
      .inPage<boolean>("main", `document.querySelector("#tab-history") !== null`)
      // The page that was there before may leave in the middle of the question.
      .catch(() => false),
  );
  await delay(SETTLE_MS);
  return tovrin.inPage<number>("main", OPEN_HISTORY);
}

/** What a history of 100,000 requests costs whoever looks into it, and whoever goes on dictating. */
export async function compareLongHistory(run: BenchRun, count: number): Promise<Row[]> {
  const measure = async () => {
    const opened: number[] = [];
    const pressed: number[] = [];
    for (let i = 0; i < count; i += 1) opened.push(await openHistory(run));
    // Where the usage is counted anew after each dictation.
    await run.tovrin.inPage("main", `document.querySelector("#tab-dictation").click()`);
    for (let i = 0; i < count; i += 1) pressed.push((await dictateOnce(run)).pressToPill);
    return { opened, pressed };
  };
  const short = await measure();
  const database = new DatabaseSync(join(run.tovrin.home, DATABASE));
  database.exec(ADD_REQUESTS);
  database.close();
  const long = await measure();
  const against = "a short history";
  return [
    {
      what: "100,000 requests: click to first page",
      unit: "ms",
      values: long.opened,
      target: "200",
      against,
      againstValues: short.opened,
    },
    {
      what: "100,000 requests: next press to pill",
      unit: "ms",
      values: long.pressed,
      target: "50",
      against,
      againstValues: short.pressed,
    },
  ];
}
