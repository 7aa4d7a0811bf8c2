import { execFileSync } from "node:child_process";
import { expect, test, vi } from "vitest";
import { resolveFfmpegBinary } from "./ffmpeg-binary.ts";

test("an FFmpeg that can write Opus is there, also on a machine that has none", () => {
  vi.stubEnv("FFMPEG_PATH", ` ${process.execPath} `);
  expect(resolveFfmpegBinary()).toBe(process.execPath);
  vi.stubEnv("FFMPEG_PATH", "/nowhere/ffmpeg");
  vi.stubEnv("PATH", "/nowhere");
  const encoders = execFileSync(resolveFfmpegBinary(), ["-hide_banner", "-encoders"]);
  expect(encoders.toString()).toContain("libopus");
  vi.unstubAllEnvs();
});
