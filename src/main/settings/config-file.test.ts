import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import { loadConfig, saveConfig } from "./config-file.ts";

const shell = vi.hoisted(() => ({ folder: "" }));
vi.mock("electron", () => ({ app: { getPath: () => shell.folder } }));

const configPath = () => path.join(shell.folder, "config.json");

beforeEach(() => {
  shell.folder = mkdtempSync(path.join(tmpdir(), "tovrin-settings-"));
});
afterEach(() => rmSync(shell.folder, { recursive: true }));

describe("config.json", () => {
  it("starts from the defaults and holds exactly what was saved", () => {
    const { config, loadedFromDisk } = loadConfig();
    expect([config, loadedFromDisk]).toEqual([DEFAULT_CONFIG, false]);
    expect(readdirSync(shell.folder)).toEqual([]);

    const saved = saveConfig(simplemerge(config, { app: { window: { width: 10_000 } } }));
    expect(saved.app.window.width).toBe(3840);
    expect(readFileSync(configPath(), "utf8")).toBe(`${JSON.stringify(saved, null, 2)}\n`);
    expect(loadConfig()).toEqual({ config: saved, configPath: configPath(), loadedFromDisk: true });
  });

  it.each([
    ["[]", "Invalid config root in config.json: expected an object."],
    ["null", "Invalid config root in config.json: expected an object."],
    ["", "Invalid JSON in config.json: Unexpected end of JSON input"],
    // The parser quotes its text, which is what the user wrote about themselves.
    ['{"userContext": My name is Ada}', "Invalid JSON in config.json: Unexpected token 'M'"],
    ['{"localCleanup":{"model":"x"}}', "Unsupported offline cleanup model."],
  ])("refuses %j and leaves the file alone", (text, message) => {
    writeFileSync(configPath(), text);
    expect(() => loadConfig()).toThrow(new Error(message));
    expect(readFileSync(configPath(), "utf8")).toBe(text);
  });

  it("writes nothing for settings that it refuses, and leaves nothing of a failed write", () => {
    expect(() => saveConfig({ localCleanup: { model: "x" } })).toThrow();
    expect(readdirSync(shell.folder)).toEqual([]);
    mkdirSync(configPath());
    expect(() => saveConfig(DEFAULT_CONFIG)).toThrow();
    expect(readdirSync(shell.folder)).toEqual(["config.json"]);
  });

  it("does not take settings that it can't reach for missing ones", () => {
    saveConfig(DEFAULT_CONFIG);
    shell.folder = configPath();
    expect(() => loadConfig()).toThrow("Failed to read config.json");
  });
});

// Plain Node has no shell: answer its import with the one call that saving makes.
const SHELL_HOOK = `data:text/javascript,${encodeURIComponent(`
  import { registerHooks } from "node:module";
  const url = "data:text/javascript,export const app={getPath:()=>process.env.USER_DATA}";
  registerHooks({
    resolve: (name, context, next) =>
      name === "electron" ? { url, shortCircuit: true } : next(name, context),
  });
`)}`;

const WRITER = `
  import { saveConfig } from ${JSON.stringify(path.join(import.meta.dirname, "config-file.ts"))};
  const long = "x".repeat(300);
  const cleanupRules = { replace: Array.from({ length: 120 }, () => ({ pattern: long })) };
  for (let run = 0; ; run++) {
    saveConfig({ cleanupRules, userContext: { background: String(run % 2) } });
    if (run === 0) console.log("writing");
  }
`;

// Killing the writer leaves the file as it is at that moment, so looking at it is as good, and shows
// thousands of moments instead of a few.
it("holds whole settings at every moment of a save", { timeout: 60_000 }, async () => {
  const writer = spawn(
    process.execPath,
    ["--import", SHELL_HOOK, "--input-type=module", "--eval", WRITER],
    { env: { ...process.env, USER_DATA: shell.folder }, stdio: ["ignore", "pipe", "inherit"] },
  );
  try {
    await once(writer.stdout, "data");
    let last = "";
    for (let saves = 0; saves < 200; ) {
      const text = readFileSync(configPath(), "utf8");
      expect(text.endsWith("}\n")).toBe(true);
      if (text !== last) saves += 1;
      last = text;
      await nextTurn();
    }
  } finally {
    writer.kill("SIGKILL");
    await once(writer, "exit");
  }
  expect(loadConfig().config.cleanupRules.replace).toHaveLength(120);
});
