import { desktopCapturer } from "electron";
import { isOwnAppSource } from "../../shared/copilot/window-identity.ts";
import type { RendererSurface } from "../../shared/ipc/surface-pages.ts";
import {
  type ActiveWindowInfo,
  EMPTY_ACTIVE_WINDOW,
} from "../../shared/native/active-window-info.ts";
import { getActiveWindowInfo } from "../native/active-window.ts";
import { getNativeWindowHwndString } from "../surfaces/native-window-handle.ts";
import { getLiveWindow } from "../surfaces/window-state.ts";

// Questions are about the window that the user works in, and our own may stand in front of it.

export const isOwnWindow = ({ pid }: ActiveWindowInfo): boolean => pid === process.pid;

function isPanel(window: ActiveWindowInfo): boolean {
  const panel = getLiveWindow("copilot-panel");
  const handle = getNativeWindowHwndString(panel);
  return isOwnWindow(window) && (handle ? handle === window.hwnd : panel?.isFocused() === true);
}

/** What was in front last beside the panel, which took the keyboard from it. */
let askedWindow: ActiveWindowInfo | null = null;

export async function readFrontWindow(options?: { fresh?: boolean }): Promise<ActiveWindowInfo> {
  const front = await getActiveWindowInfo(options);
  if (!isPanel(front)) askedWindow = isOwnWindow(front) ? null : front;
  return front;
}

/** The one below the main window: the system lists them from the front to the back. */
async function findCoveredWindow(): Promise<ActiveWindowInfo> {
  const thumbnailSize = { width: 0, height: 0 };
  const windows = await desktopCapturer.getSources({ types: ["window"], thumbnailSize });
  const covered = windows.find((window) => !isOwnAppSource(window));
  if (!covered) return EMPTY_ACTIVE_WINDOW;
  const [, hwnd = null] = covered.id.split(":");
  return { ...EMPTY_ACTIVE_WINDOW, hwnd, title: covered.name };
}

/** The panel itself keeps in step with whatever is in front. */
export async function readWindowFor(surface: RendererSurface | null): Promise<ActiveWindowInfo> {
  const front = await readFrontWindow();
  if (surface === "engine") return askedWindow ?? EMPTY_ACTIVE_WINDOW;
  return surface === "main" && isOwnWindow(front) ? findCoveredWindow() : front;
}
