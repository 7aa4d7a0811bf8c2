import type { Session, WebContents } from "electron";
import type { RendererSurface } from "../../shared/ipc/surface-pages.ts";
import { getLiveWindow } from "./window-state.ts";

const COMMON_PERMISSIONS: readonly string[] = ["clipboard-sanitized-write", "speaker-selection"];
const OWN_PERMISSIONS: readonly [surface: RendererSurface, permissions: readonly string[]][] = [
  // The engine hears the user and, in meetings, the computer; no other page ever captures anything.
  ["engine", ["media", "display-capture"]],
  // For the guide's film.
  ["main", ["fullscreen"]],
];

function isAllowed(page: WebContents | null, permission: string): boolean {
  if (COMMON_PERMISSIONS.includes(permission)) return true;
  return OWN_PERMISSIONS.some(
    ([surface, permissions]) =>
      permissions.includes(permission) &&
      page !== null &&
      page.id === getLiveWindow(surface)?.webContents.id,
  );
}

/**
 * Answers every request without a prompt: the hidden engine window could never show one. Checks
 * stay as they are; without them the settings page could not tell microphones by name.
 */
export function answerPagePermissions(session: Session): void {
  session.setPermissionRequestHandler((page, permission, callback) => {
    callback(isAllowed(page, permission));
  });
}
