import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import "./answer-electron.ts";
import { app } from "./app.ts";
import { poseBefore } from "./platform.ts";
import { serveTests } from "./test-hooks.ts";

const [node = process.execPath, , folder, ...rest] = process.argv;
if (!folder) {
  console.error("Usage: node dev/shell/run.ts <application folder>");
  process.exit(2);
}
const appFolder = resolve(folder);
process.argv = [node, appFolder, ...rest];

let asked = false;
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => {
    // Whoever asks twice does not want to wait.
    if (asked) process.exit(1);
    asked = true;
    app.quit();
  });
}
serveTests();

poseBefore(pathToFileURL(appFolder).href);
const entry = app.adopt(appFolder);
await import(pathToFileURL(entry).href);
app.launch();
