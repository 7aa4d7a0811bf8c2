import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const BUNDLER = "node_modules/electron-vite/bin/electron-vite.js";
const reports = mkdtempSync(join(tmpdir(), "tovrin-checks-"));

/** More than these are no accident. */
const MAX_FILES_TO_REPEAT = 4;
const MAX_REPEATS = 2;

interface TestFile {
  name: string;
  status: string;
  assertionResults: { status: string }[];
}
type Report = { testResults: TestFile[] };
type Results = Map<string, TestFile>;

const isFailed = ({ status }: TestFile) => status !== "passed";

let passed = 0;
let failed = 0;

function run(title: string, command: string, args: readonly string[]): boolean {
  console.log(`\n[test] ${title}`);
  const startedAt = Date.now();
  const { status, error } = spawnSync(command, args, { stdio: ["ignore", "inherit", "inherit"] });
  if (error) console.error(error.message);
  const verdict = status === 0 ? "done" : "FAILED";
  console.log(`[test] ${title}: ${verdict} in ${((Date.now() - startedAt) / 1000).toFixed(1)} s`);
  return status === 0;
}

function check(title: string, command: string, args: readonly string[]): void {
  if (run(title, command, args)) passed += 1;
  else failed += 1;
}

/** What each test file came to; null when there is no telling. */
function runVitest(title: string, project: string, args: readonly string[]): Results | null {
  const report = join(reports, `${title}.json`);
  const reporters = ["--reporter=default", "--reporter=json", `--outputFile.json=${report}`];
  const succeeded = run(title, "vitest", ["run", "--project", project, ...reporters, ...args]);
  try {
    const { testResults } = JSON.parse(readFileSync(report, "utf8")) as Report;
    const results: Results = new Map(testResults.map((file) => [file.name, file]));
    const hasFailure = [...results.values()].some(isFailed);
    // An error outside of every test fails the run and no file.
    return succeeded || hasFailure ? results : null;
  } catch {
    console.error(`[test] ${title}: the tests ended without a report.`);
    return null;
  }
}

/**
 * Many tests press real keys and speak to a real recogniser in real time: a machine that stops for a
 * moment costs them a word. So a few files that fail are repeated, one at a time, and the log shows
 * every run.
 */
function runTests(title: string, project: string): void {
  const results = runVitest(title, project, []);
  for (let repeat = 1; results && repeat <= MAX_REPEATS; repeat += 1) {
    const doubtful = [...results.values()].filter(isFailed).map(({ name }) => name);
    if (doubtful.length === 0 || doubtful.length > MAX_FILES_TO_REPEAT) break;
    const again = runVitest(`${title}, repeat ${repeat}`, project, [
      "--no-file-parallelism",
      ...doubtful,
    ]);
    for (const [name, file] of again ?? []) results.set(name, file);
  }
  if (!results) failed += 1;
  for (const file of results?.values() ?? []) {
    const count = (status: string) =>
      file.assertionResults.filter((test) => test.status === status).length;
    passed += count("passed");
    // A file that cannot even be loaded fails without a failed test in it.
    failed += isFailed(file) ? Math.max(1, count("failed")) : 0;
  }
}

check("Types", "tsc", ["--noEmit"]);
check("Lint and format", "biome", ["check"]);
runTests("Unit tests", "unit");
check("Build", "node", [BUNDLER, "build", "--logLevel", "warn"]);
runTests("The application as a whole", "e2e");

rmSync(reports, { recursive: true, force: true });
console.log(`\n${passed} passed, ${failed} failed`);
process.exitCode = failed === 0 ? 0 : 1;
