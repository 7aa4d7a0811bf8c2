import type { PanelScreenshot } from "../../../src/shared/copilot/panel-messages.ts";
import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import type { ScreenshotSeed } from "./active-window-source.ts";

/** The picture of the question's window as the panel takes it; none when there is no picture. */
export function buildPanelInitialScreenshots({
  screenshotSeed,
  screenshotDataUrl = screenshotSeed?.dataUrl,
  windowInfo,
}: {
  screenshotSeed: Partial<ScreenshotSeed> | null;
  screenshotDataUrl?: string | null | undefined;
  windowInfo: Partial<ActiveWindowInfo> | null;
}): PanelScreenshot[] {
  const dataUrl = trimmed(screenshotDataUrl);
  if (!dataUrl.startsWith("data:image/")) return [];
  const hwnd = trimmed(windowInfo?.hwnd);
  const windowId = hwnd ? `window:${hwnd}` : `active-window:${windowInfo?.pid ?? "unknown"}`;
  return [
    {
      sourceId: trimmed(screenshotSeed?.sourceId) || windowId,
      name:
        trimmed(screenshotSeed?.name) ||
        trimmed(windowInfo?.title) ||
        trimmed(windowInfo?.processName) ||
        "Active window",
      type: screenshotSeed?.type === "screen" ? "screen" : "window",
      appName: screenshotSeed?.appName ?? "",
      windowTitle: windowInfo?.title ?? "",
      hwnd: hwnd || null,
      appIconDataUrl: screenshotSeed?.appIconDataUrl ?? "",
      dataUrl,
    },
  ];
}
