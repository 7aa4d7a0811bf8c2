import type { BrowserWindow } from "electron";
import { activateWindowByHwnd } from "../native/activate-window.ts";
import { getActiveWindowInfo } from "../native/active-window.ts";
import { isOwnedRendererWindowHwnd } from "../windows/native-window-handle.ts";
import { createPanelFocusLeaseManager } from "../windows/panel-focus-lease.ts";

/**
 * A click on the transcript takes the keyboard from the application that the text is meant for, and
 * the text would then be pasted into the card. So whoever was in front when the pointer came gets
 * the keyboard back at once; scrolling and selecting need only the mouse.
 */
export function returnFocusAfterPreviewClicks(window: BrowserWindow): void {
  if (process.platform !== "win32") return;
  const lease = createPanelFocusLeaseManager({
    readForegroundWindow: () => getActiveWindowInfo({ fresh: true }),
    activateWindow: activateWindowByHwnd,
    isOwnedWindow: isOwnedRendererWindowHwnd,
    // Every pointer that passes by would leave a line.
    log: () => {},
  });
  window.webContents.on("before-mouse-event", (_event, mouse) => {
    if (mouse.type === "mouseEnter") void lease.capture(0);
  });
  window.on("focus", async () => {
    if (await lease.restore("preview-focused")) await lease.capture(0);
  });
}
