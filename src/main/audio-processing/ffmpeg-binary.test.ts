/*
 * Checks the order in which an FFmpeg executable is found: a configured path that exists, then the
 * one from the package. The second case imitates an installed application by changing the path
 * that the package reports.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { resolveFfmpegBinary } from "./ffmpeg-binary.ts";

test("an FFmpeg that can write Opus is there, also on a machine that has none", () => {
  // Existence is all that is checked of a configured path, so Node's own executable can stand
  // there.
  vi.stubEnv("FFMPEG_PATH", ` ${process.execPath} `);
  expect(resolveFfmpegBinary()).toBe(process.execPath);
  vi.stubEnv("FFMPEG_PATH", "/nowhere/ffmpeg");
  // Hides an FFmpeg of the system, so that the encoder list must come from the packaged one.
  vi.stubEnv("PATH", "/nowhere");
  const encoders = execFileSync(resolveFfmpegBinary(), ["-hide_banner", "-encoders"]);
  expect(encoders.toString()).toContain("libopus");
  vi.unstubAllEnvs();
});

test("an installed application starts the one beside its archive", () => {
  const resources = mkdtempSync(path.join(tmpdir(), "tovrin-ffmpeg-"));
  // To the shell's file functions, the archive is a folder that holds it too.
  for (const folder of ["app.asar", "app.asar.unpacked"]) {
    mkdirSync(path.join(resources, folder));
    writeFileSync(path.join(resources, folder, "ffmpeg"), "");
  }
  // `require` caches the package, so this is the same object that the resolver reads, and changing
  // its `path` is enough.
  const installed = createRequire(import.meta.url)("@ffmpeg-installer/ffmpeg");
  const { path: own } = installed;
  installed.path = path.join(resources, "app.asar/ffmpeg");
  expect(resolveFfmpegBinary()).toBe(path.join(resources, "app.asar.unpacked/ffmpeg"));
  // The cached object outlives this case, so its real path is put back.
  installed.path = own;
  rmSync(resources, { recursive: true });
});
