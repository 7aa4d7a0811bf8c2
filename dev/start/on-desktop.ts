import { spawn } from "node:child_process";
import { createWriteStream } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { buildApp } from "../../tests/harness/build-app.ts";
import { startDevCloud } from "../cloud/server.ts";

const ROOT = join(import.meta.dirname, "../..");
const LOG_FILE = join(ROOT, "out/tovrin.log");
const READY = '"stage":"hotkey-ready"';

const appFolder = buildApp();
const cloud = await startDevCloud({ port: 0 });
// The superuser gets no sandbox from the browser, and no start without saying so.
const sandbox = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
const app = spawn(
  process.execPath,
  [join(ROOT, "node_modules/electron/cli.js"), appFolder, ...sandbox],
  {
    env: { ...process.env, TOVRIN_CLOUD_BASE_URL: cloud.baseUrl },
    stdio: ["ignore", "pipe", "pipe"],
  },
);
const log = createWriteStream(LOG_FILE);
app.stderr.pipe(log);
app.stdout.pipe(log);
let isReady = false;
createInterface(app.stdout).on("line", (line) => {
  if (!line.includes(READY)) return;
  isReady = true;
  console.log(`
Tovrin is ready.
  1. Press "Sign in" in its window. Your browser opens: any name will do, the service is a
     development one on this machine.
  2. Put the cursor into a text field of any program.
  3. Hold Ctrl and the Windows key, speak English, and let go. The text appears at the cursor.
Ctrl+C here quits. The log is in ${LOG_FILE}.
`);
});

// Ctrl+C reaches the application too, which then quits in its own time.
process.on("SIGINT", () => {});
process.once("SIGTERM", () => app.kill());
app.once("exit", async (code) => {
  await cloud.stop();
  if (!isReady) console.error(`Tovrin did not start, or runs already. Its log: ${LOG_FILE}`);
  else if (code) console.error(`Tovrin ended with code ${code}. Its log: ${LOG_FILE}`);
  process.exitCode = code ?? 0;
});
