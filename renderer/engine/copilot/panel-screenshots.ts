import type { PanelScreenshot } from "../../../src/shared/copilot/panel-messages.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import type { ScreenshotSeed } from "./copilot-context.ts";

const asText = (value: unknown): string => (typeof value === "string" ? value : "");

export function buildInitialScreenshotFromSeed(
  seed: Partial<ScreenshotSeed> | null,
  window: Record<string, unknown> | null,
): PanelScreenshot | null {
  const dataUrl = trimmed(seed?.dataUrl);
  if (!dataUrl.startsWith("data:image/")) return null;
  const hwnd = trimmed(window?.hwnd);
  const windowId = hwnd ? `window:${hwnd}` : `active-window:${window?.pid ?? "unknown"}`;
  return {
    sourceId: trimmed(seed?.sourceId) || windowId,
    name:
      trimmed(seed?.name) ||
      trimmed(window?.title) ||
      trimmed(window?.processName) ||
      "Active window",
    type: seed?.type === "screen" ? "screen" : "window",
    appName: asText(seed?.appName),
    windowTitle: asText(window?.title),
    hwnd: hwnd || null,
    appIconDataUrl: asText(seed?.appIconDataUrl),
    dataUrl,
  };
}

export function buildPanelInitialScreenshots({
  screenshotSeed,
  screenshotDataUrl,
  windowInfo,
}: {
  screenshotSeed: Partial<ScreenshotSeed> | null;
  screenshotDataUrl: string | null;
  windowInfo: Record<string, unknown> | null;
}): PanelScreenshot[] {
  const seed = { ...screenshotSeed, dataUrl: screenshotDataUrl ?? "" };
  const screenshot = buildInitialScreenshotFromSeed(seed, windowInfo);
  return screenshot ? [screenshot] : [];
}
