import { spawnSync } from "node:child_process";
import { expect, it } from "vitest";

const lint = (file: string, imported: string) =>
  spawnSync("node_modules/.bin/biome", ["lint", `--stdin-file-path=${file}`], {
    input: `import * as imported from "${imported}";\nexport const used = imported;\n`,
    encoding: "utf8",
  }).stderr;

it.each([
  ["renderer/main/page.tsx", "../../src/main/app/theme.ts", "Move what it needs"],
  ["renderer/main/page.tsx", "node:fs", "Put the work in src/main"],
  ["src/shared/voice/mode.ts", "electron", "belongs in src/main"],
  ["src/shared/voice/mode.ts", "node:path", "belongs in src/main"],
  ["src/shared/voice/mode.ts", "../../../renderer/ui/button.tsx", "only src/shared"],
  ["src/main/app/theme.ts", "../../../renderer/ui/button.tsx", "belongs in src/shared"],
  ["src/main/app/theme.ts", "../../../dev/shell/app.ts", "never loads page or development code"],
  ["src/preload/bridge.ts", "node:fs", "Work belongs in src/main"],
])("%s may not import %s, and is told where the code belongs", (file, imported, advice) => {
  expect(lint(file, imported)).toContain(advice);
});

it("lets each side import what it may", () => {
  expect(lint("renderer/main/page.tsx", "../../src/shared/ipc/page-bridge.ts")).not.toContain("×");
  expect(lint("src/main/app/theme.ts", "node:fs")).not.toContain("×");
});
