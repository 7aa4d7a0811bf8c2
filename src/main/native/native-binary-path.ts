/*
 * Finds the file of a native program and throws if it isn't there. A packaged app looks in its
 * resources, where "context-reader" on win32 and x64 becomes
 * assets/native/win32/x64/context-reader.exe; otherwise the release build folder is used, without
 * platform and arch.
 */
import { statSync } from "node:fs";
import path from "node:path";
import { app } from "electron";

const FILE_NAME = /^[a-z0-9-]+(\.exe)?$/i;
const FOLDER_NAME = /^[a-z0-9_]+$/i;

type NativeBinaryPathOptions = {
  platform?: string;
  arch?: string;
  isPackaged?: boolean;
  resourcesPath?: string;
  appRoot?: string;
};

export function resolveNativeBinaryPath(
  name: string,
  options: NativeBinaryPathOptions = {},
): string {
  const platform = options.platform ?? process.platform;
  const arch = options.arch ?? process.arch;
  const file = platform === "win32" ? `${name}.exe` : name;
  // The patterns allow no separators and no dots but that of ".exe", so no part can lead to
  // another folder.
  if (!FILE_NAME.test(file) || !FOLDER_NAME.test(platform) || !FOLDER_NAME.test(arch)) {
    throw new Error("Unsupported native binary identity.");
  }

  const root = options.isPackaged
    ? path.resolve(packagedResources(options))
    : path.resolve(options.appRoot ?? app.getAppPath(), "../../native/target/release");
  const candidate = options.isPackaged
    ? path.join(root, "assets/native", platform, arch, file)
    : path.join(root, file);
  // The separator matters: without it, a neighbour such as "release-old" would pass as inside
  // "release".
  if (!candidate.startsWith(root + path.sep) || !isFile(candidate)) {
    throw new Error(`${name} native binary not found.`);
  }
  return candidate;
}

function packagedResources(options: NativeBinaryPathOptions): string {
  const folder = options.resourcesPath ?? process.resourcesPath;
  if (!folder) throw new Error("Packaged native resources path is missing.");
  return folder;
}

function isFile(candidate: string): boolean {
  // A missing file gives undefined here instead of an error, and a folder doesn't count.
  return statSync(candidate, { throwIfNoEntry: false })?.isFile() ?? false;
}
