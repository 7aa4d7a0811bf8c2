import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { createRequire } from "node:module";

/** Comes with the application, with an executable for each platform, and tells where it lies. */
const FFMPEG_PACKAGE = "@ffmpeg-installer/ffmpeg";

function pathFromPackage(): string {
  try {
    const { path } = createRequire(import.meta.url)(FFMPEG_PACKAGE);
    // The package names it inside the archive, from where the shell reads files, but starts none.
    return path.replace(/app\.asar(?=[\\/])/, "app.asar.unpacked");
  } catch {
    return "";
  }
}

function pathFromSystem(): string {
  const search = process.platform === "win32" ? "where.exe" : "which";
  try {
    const found = execFileSync(search, ["ffmpeg"], {
      encoding: "utf8",
      stdio: ["ignore", "pipe", "ignore"],
      windowsHide: true,
    });
    const lines = found.split(/\r?\n/).map((line) => line.trim());
    return lines.find((line) => line) ?? "";
  } catch {
    return "";
  }
}

export function resolveFfmpegBinary(): string {
  const configured = process.env.FFMPEG_PATH?.trim();
  if (configured && existsSync(configured)) return configured;

  const packaged = pathFromPackage();
  if (packaged && existsSync(packaged)) return packaged;

  const installed = pathFromSystem();
  if (installed) return installed;

  const reason = packaged
    ? `${FFMPEG_PACKAGE} resolved to "${packaged}" but that file does not exist.`
    : `${FFMPEG_PACKAGE} could not be resolved.`;
  throw new Error(
    `${reason} Install the application's dependencies so that the package downloads the FFmpeg executable, or set FFMPEG_PATH to a valid ffmpeg executable.`,
  );
}
