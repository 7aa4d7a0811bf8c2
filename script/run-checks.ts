import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const BUNDLER = "node_modules/electron-vite/bin/electron-vite.js";
const reports = mkdtempSync(join(tmpdir(), "tovrin-checks-"));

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

function runTests(title: string, project: string): void {
  const report = join(reports, `${project}.json`);
  const reporters = ["--reporter=default", "--reporter=json", `--outputFile.json=${report}`];
  const succeeded = run(title, "vitest", ["run", "--project", project, ...reporters]);
  let failures = 0;
  try {
    const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, "utf8"));
    passed += numPassedTests;
    failures = numFailedTests;
  } catch {
    console.error(`[test] ${title}: the tests ended without a report.`);
  }
  // A file that cannot even be loaded fails without a failed test in it.
  failed += succeeded ? failures : Math.max(1, failures);
}

check("Types", "tsc", ["--noEmit"]);
check("Lint and format", "biome", ["check"]);
runTests("Unit tests", "unit");
check("Build", "node", [BUNDLER, "build", "--logLevel", "warn"]);
runTests("The application as a whole", "e2e");

rmSync(reports, { recursive: true, force: true });
console.log(`\n${passed} passed, ${failed} failed`);
process.exitCode = failed === 0 ? 0 : 1;
