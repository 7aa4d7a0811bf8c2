import type { Session, WebContents } from "electron";
import { getLiveWindow } from "./window-state.ts";

/** The engine hears the user and, in meetings, the computer; no other page ever captures anything. */
const CAPTURE_PERMISSIONS: readonly string[] = ["media", "display-capture"];
const COMMON_PERMISSIONS: readonly string[] = ["clipboard-sanitized-write", "speaker-selection"];

function isEnginePage(page: WebContents | null): boolean {
  return page !== null && page.id === getLiveWindow("engine")?.webContents.id;
}

/**
 * Answers every request without a prompt: the hidden engine window could never show one. Checks
 * stay as they are; without them the settings page could not tell microphones by name.
 */
export function answerPagePermissions(session: Session): void {
  session.setPermissionRequestHandler((page, permission, callback) => {
    const allowed = CAPTURE_PERMISSIONS.includes(permission)
      ? isEnginePage(page)
      : COMMON_PERMISSIONS.includes(permission);
    callback(allowed);
  });
}
