/*
 * Builds the application in a temporary folder with an analytics project written into its sources,
 * runs the result and checks that the first analytics upload carries the project's key. The cloud
 * has to start first, because its address goes into the build as the analytics host.
 */
import { execFileSync } from "node:child_process";
import { cpSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, it } from "vitest";
import { type DevCloud, startDevCloud } from "../dev/cloud/server.ts";
import { waitFor } from "./harness/start-shell.ts";
import { startTovrin, type TovrinRun } from "./harness/start-tovrin.ts";

const ROOT = join(import.meta.dirname, "..");
const SOURCES = ["src", "renderer", "electron.vite.config.ts", "package.json", "tsconfig.json"];

// All other tests use the one build of this repository, which has no analytics project.
const folder = mkdtempSync(join(tmpdir(), "tovrin-build-"));
let cloud: DevCloud | undefined;
let run: TovrinRun | undefined;
// Removing the folder takes away the symbolic links in it, not the folders of the repository they
// point to.
afterEach(async () => {
  await run?.stop();
  await cloud?.stop();
  rmSync(folder, { recursive: true });
});

it("carries the key of its analytics project", async () => {
  cloud = await startDevCloud({ port: 0 });
  // Copied rather than linked, since a file is written into `src` below and the repository must
  // stay as it is.
  for (const name of SOURCES) cpSync(join(ROOT, name), join(folder, name), { recursive: true });
  for (const name of ["assets", "native", "node_modules"]) {
    symlinkSync(join(ROOT, name), join(folder, name));
  }
  const project = { apiKey: "the project's key", host: cloud.baseUrl };
  writeFileSync(
    join(folder, "src/main/telemetry/analytics-build-config.generated.json"),
    JSON.stringify(project),
  );
  const bundler = join(folder, "node_modules/electron-vite/bin/electron-vite.js");
  const node = join(folder, "node_modules/.bin/node");
  // A build that fails makes this call throw, so no older output can be tested by mistake.
  execFileSync(node, [bundler, "build", "--logLevel", "warn"], { cwd: folder, stdio: "inherit" });

  const env = { TOVRIN_CLOUD_BASE_URL: cloud.baseUrl };
  run = startTovrin({ env }, join(folder, "out/app"));
  await run.waitForLine("main-ui-interactive");
  // Enough for an upload at once.
  const track = `api.trackAnalyticsEvent("tab_viewed", { tab: "home" })`;
  await run.inPage("main", `for (let view = 0; view < 20; view += 1) ${track}`);
  const { analytics } = cloud.received;
  const upload = await waitFor("the upload", () => analytics[0]);
  expect(upload).toMatchObject({ api_key: project.apiKey });
});
