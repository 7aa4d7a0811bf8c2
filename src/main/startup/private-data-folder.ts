import { chmodSync } from "node:fs";
import { app } from "electron";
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
