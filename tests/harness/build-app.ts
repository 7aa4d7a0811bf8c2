import { execFileSync } from "node:child_process";
import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";

const ROOT = join(import.meta.dirname, "../..");
const SOURCES = ["src", "renderer", "assets", "electron.vite.config.ts", "package.json"];
const MANIFEST = "out/app/package.json";
const BUNDLES = [
  "out/app/src/main/main.js",
  "out/app/src/preload/bridge.cjs",
  "out/app/renderer-dist/renderer/main.html",
  MANIFEST,
];

const changedAt = (path: string): number =>
  statSync(join(ROOT, path), { throwIfNoEntry: false })?.mtimeMs ?? 0;

function newestChange(path: string): number {
  const status = statSync(join(ROOT, path), { throwIfNoEntry: false });
  if (!status?.isDirectory()) return status?.mtimeMs ?? 0;
  const children = readdirSync(join(ROOT, path)).filter((name) => !name.includes(".test."));
  return Math.max(status.mtimeMs, ...children.map((name) => newestChange(join(path, name))));
}

/** Builds the application and its helper programs, unless they are newer than all their sources. */
export function buildApp(): string {
  execFileSync(join(ROOT, "native/build"), { stdio: "inherit" });
  const builtAt = Math.min(...BUNDLES.map(changedAt));
  if (builtAt <= Math.max(...SOURCES.map(newestChange))) {
    const bundler = join(ROOT, "node_modules/electron-vite/bin/electron-vite.js");
    const node = join(ROOT, "node_modules/.bin/node");
    execFileSync(node, [bundler, "build", "--logLevel", "warn"], { cwd: ROOT, stdio: "inherit" });
  }
  return join(ROOT, "out/app");
}
