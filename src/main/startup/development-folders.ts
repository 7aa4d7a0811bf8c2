import fs from "node:fs";
import path from "node:path";
import { app } from "electron";

/** Set to "1", a start keeps all it writes in a folder of its own that nothing else uses. */
const SMOKE_RUN_VARIABLE = "TOVRIN_STARTUP_SMOKE";

export const isSmokeRun = (): boolean => process.env[SMOKE_RUN_VARIABLE] === "1";

function makeFolder(folder: string): string {
  try {
    fs.mkdirSync(folder, { recursive: true });
  } catch {
    // Whoever uses the folder reports it with its own purpose.
  }
  return folder;
}

/** Keeps development away from the files of an installed Tovrin. */
export function moveDevelopmentFolders(): void {
  if (app.isPackaged && !isSmokeRun()) return;
  const userData = isSmokeRun()
    ? path.join(app.getPath("temp"), `Tovrin-Desktop-Smoke-${process.pid}`)
    : path.join(app.getPath("appData"), "Tovrin-Desktop-Dev");
  const sessionData = path.join(userData, "session-data");
  app.setPath("userData", makeFolder(userData));
  app.setPath("sessionData", makeFolder(sessionData));
  app.setPath("crashDumps", makeFolder(path.join(userData, "crashDumps")));
  const diskCache = makeFolder(path.join(sessionData, "disk-cache"));
  app.commandLine.appendSwitch("disk-cache-dir", diskCache);
  app.commandLine.appendSwitch("disable-gpu-shader-disk-cache");
}
