import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { verifySignature } from "electron-updater/out/windowsExecutableCodeSignatureVerifier.js";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { requireSignatureCheck } from "./signature-check.ts";

const folder = mkdtempSync(join(tmpdir(), "tovrin-signature-"));
const startFolder = process.cwd();
// The command for Windows writes into a file called NUL anywhere else.
beforeAll(() => process.chdir(folder));
afterAll(() => {
  process.chdir(startFolder);
  rmSync(folder, { recursive: true });
});

const logger = { info: () => {}, warn: () => {}, error: () => {} };
const verify = (publishers: string[], file: string) => verifySignature(publishers, file, logger);

test("an installer whose signature nobody can check is refused", async () => {
  const installer = join(folder, "setup.exe");
  writeFileSync(installer, "not signed at all");
  expect(await verify(["Tovrin Ltd"], installer)).toBeNull();
  expect(await requireSignatureCheck(verify)(["Tovrin Ltd"], installer)).toContain("PowerShell");

  writeFileSync(join(folder, "powershell.exe"), "#!/bin/sh\n", { mode: 0o755 });
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  expect(await requireSignatureCheck(async () => null)(["Tovrin Ltd"], installer)).toBeNull();
  expect(await requireSignatureCheck(async () => "Other Ltd")([], installer)).toBe("Other Ltd");
  vi.unstubAllEnvs();
});
