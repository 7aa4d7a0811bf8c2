import { existsSync } from "node:fs";
import path from "node:path";
import { app, type NativeImage, nativeImage } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";

export const APP_ICON_PATH = "assets/app-icon.png";

/** A packaged application keeps its assets beside itself, everybody else in the root folder. */
export function resolveAssetPath(relativePath: string): string | null {
  const folders = [process.resourcesPath, app.getAppPath()].filter(Boolean);
  for (const folder of folders) {
    const candidate = path.join(folder, relativePath);
    try {
      if (existsSync(candidate)) return candidate;
    } catch (error) {
      console.warn("Failed to check asset path candidate:", errorMessage(error));
    }
  }
  return null;
}

export function createAppIconImage(): NativeImage | null {
  const iconPath = resolveAssetPath(APP_ICON_PATH);
  if (!iconPath) return null;
  try {
    const image = nativeImage.createFromPath(iconPath);
    return image.isEmpty() ? null : image;
  } catch (error) {
    console.warn("App icon failed to load.", errorMessage(error));
    return null;
  }
}
