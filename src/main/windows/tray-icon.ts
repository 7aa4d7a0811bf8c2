import { type Menu, nativeImage, Tray } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { APP_ICON_PATH, resolveAssetPath } from "../surfaces/packaged-assets.ts";

/** macOS does not scale a tray image to the height of its menu bar. */
const MAC_TRAY_ICON_SIZE = { width: 18, height: 18 };

let tray: Tray | null = null;

/** Null when there is one already, and when this run has to do without. */
export function createTrayIcon(): Tray | null {
  if (tray) return null;
  const iconPath = resolveAssetPath(APP_ICON_PATH);
  if (!iconPath) {
    console.warn("Tray icon not found. Tray disabled.");
    return null;
  }
  try {
    const image = nativeImage.createFromPath(iconPath);
    if (image.isEmpty()) {
      console.warn("Tray icon could not be loaded. Tray disabled.");
      return null;
    }
    const isMac = process.platform === "darwin";
    tray = new Tray(isMac ? image.resize(MAC_TRAY_ICON_SIZE) : image);
  } catch (error) {
    console.warn("Tray icon failed to load. Tray disabled.", errorMessage(error));
  }
  return tray;
}

export function setTrayMenu(menu: Menu): void {
  tray?.setContextMenu(menu);
}

/** Only Windows has balloons. */
export function showTrayBalloon(notice: { title: string; content: string }): void {
  try {
    tray?.displayBalloon?.({ ...notice, noSound: true });
  } catch (error) {
    console.warn("Failed to display tray balloon:", errorMessage(error));
  }
}
