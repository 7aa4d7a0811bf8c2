/*
 * Checks the import rules in biome.json by linting a throwaway project of tiny files, each with a
 * single import. The linter runs once, before the tests, and they all read the list of refusals it
 * leaves behind. What counts is where a file lies and what it imports, so the paths need not exist
 * in the real project.
 */
import { spawnSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";

/**
 * Each row holds the importing file, what it imports, and a part of the advice that the refusal
 * must contain.
 */
const REFUSED = [
  ["renderer/main/page.tsx", "../../src/main/app/theme.ts", "Move what it needs"],
  ["renderer/main/panel.tsx", "../engine/session/session-store.ts", "another page's folder"],
  ["renderer/overlay/tab.tsx", "../main/main-window.tsx", "another page's folder"],
  ["renderer/main/file.tsx", "node:fs", "Put the work in src/main"],
  ["src/shared/voice/shell.ts", "electron", "belongs in src/main"],
  ["src/shared/voice/path.ts", "node:path", "belongs in src/main"],
  ["src/shared/voice/view.ts", "../../../renderer/ui/button.tsx", "only src/shared"],
  ["src/main/app/view.ts", "../../../renderer/ui/button.tsx", "belongs in src/shared"],
  ["src/main/app/shell.ts", "../../../dev/shell/app.ts", "never loads page or development code"],
  ["src/preload/bridge.ts", "node:fs", "Work belongs in src/main"],
] as const;
/** Each imports the other. */
const CIRCLE = ["src/main/app/hen.ts", "src/main/app/egg.ts"] as const;
/**
 * Every file name here contains "allowed", because the last test finds these files by that word. A
 * new row needs it too.
 */
const ALLOWED = [
  ["renderer/main/allowed-state.tsx", "../../src/shared/engine/engine-state.ts"],
  ["renderer/engine/controls/allowed.ts", "../session/session-store.ts"],
  ["renderer/main/allowed.tsx", "../../src/shared/ipc/page-bridge.ts"],
  ["src/main/app/allowed.ts", "node:fs"],
] as const;

const folder = mkdtempSync(join(tmpdir(), "import-rules-"));
let refusals: { file: string; advice: string }[];

beforeAll(() => {
  // The path is relative, so the tests have to be started from the folder that holds biome.json.
  cpSync("biome.json", join(folder, "biome.json"));
  const [hen, egg] = CIRCLE;
  const circle = [
    [hen, "./egg.ts"],
    [egg, "./hen.ts"],
  ];
  for (const [file = "", imported] of [...REFUSED, ...ALLOWED, ...circle]) {
    mkdirSync(join(folder, dirname(file)), { recursive: true });
    // Exporting the import again puts it to use, so it draws no complaint about being unused.
    const text = `import * as imported from "${imported}";\n\nexport const used = imported;\n`;
    writeFileSync(join(folder, file), text);
  }
  const options = ["lint", "--vcs-enabled=false", "--reporter=json"];
  // The linter's path is made absolute here because it runs in another folder. Refusals are
  // expected, and spawnSync doesn't throw when a command exits with an error code, so the report
  // can still be read.
  const { stdout } = spawnSync(resolve("node_modules/.bin/biome"), options, {
    cwd: folder,
    encoding: "utf8",
  });
  const { diagnostics } = JSON.parse(stdout) as {
    diagnostics: { location: { path: string }; message: string }[];
  };
  refusals = diagnostics.map(({ location, message }) => ({
    file: location.path,
    advice: message,
  }));
});
afterAll(() => rmSync(folder, { recursive: true }));

it.each(REFUSED)("%s may not import %s, and is told where the code belongs", (file, _, advice) => {
  expect(refusals).toContainEqual({ file, advice: expect.stringContaining(advice) });
});

it("refuses files that import themselves in a circle", () => {
  const files = refusals.filter(({ advice }) => advice.includes("cycle")).map(({ file }) => file);
  // Both files must be reported, once each and with no third. Sorting both lists leaves the order
  // of the report out of it.
  expect(files.toSorted()).toEqual(CIRCLE.toSorted());
});

it("lets each side import what it may", () => {
  const refused = refusals.map(({ file }) => file);
  // arrayContaining matches as soon as one path contains "allowed", so a single wrong refusal
  // fails this.
  expect(refused).not.toEqual(expect.arrayContaining([expect.stringContaining("allowed")]));
});
