import { chmodSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { app } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { logStartup } from "../app/startup-log.ts";

const OWNER_ONLY = 0o700;

/** What people dictated lies there, and other users of the computer are none of its readers. */
export function closeDataFolderToOthers(): void {
  try {
    chmodSync(app.getPath("userData"), OWNER_ONLY);
  } catch {
    logStartup("data-folder-open-to-others");
  }
}

/** Why nothing can be written there; empty where it can. Windows tells only whoever tries. */
export function findDataFolderFault(): string {
  try {
    const file = path.join(app.getPath("userData"), "write-test");
    writeFileSync(file, "");
    rmSync(file, { force: true });
    return "";
  } catch (error) {
    return errorMessage(error);
  }
}
