import type {
  PanelScreenshot,
  SelectedTextSeed,
} from "../../../src/shared/copilot/panel-messages.ts";
import type { WindowIdentity } from "../../../src/shared/copilot/window-identity.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { withoutExe } from "./context-summary.ts";

type Source = Pick<PanelScreenshot, "type" | "name" | "appName" | "windowTitle">;

const MINUTE_MS = 60_000;

export function getSourceLabel({ type, name, appName, windowTitle }: Source): string {
  if (type === "screen") return trimmed(name) || "Entire screen";
  return trimmed(appName) || trimmed(windowTitle) || trimmed(name) || "Window";
}

export function getSourceSubtitle(source: Source): string {
  if (source.type === "screen") return "Screen";
  const title = trimmed(source.windowTitle) || trimmed(source.name);
  return title && title !== getSourceLabel(source) ? title : "Window";
}

export function formatCaptureAge(capturedAtMs: number): string {
  const minutes = Math.floor(Math.max(0, Date.now() - capturedAtMs) / MINUTE_MS);
  if (minutes < 1) return "Captured now";
  if (minutes < 60) return `Updated ${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `Updated ${hours}h ago` : `Updated ${Math.floor(hours / 24)}d ago`;
}

function previewOf(text: string, length: number): string {
  const line = text.trim().replace(/\s+/g, " ");
  return line.length > length ? `${line.slice(0, length - 3)}...` : line;
}

export function describeWindow(window: WindowIdentity, otherwise: string): string {
  return withoutExe(window.processName) || trimmed(window.title) || otherwise;
}

export function describeSelectedTextContext({ text, windowInfo }: SelectedTextSeed) {
  const source = describeWindow(windowInfo, "active app");
  return {
    source,
    chipPreview: previewOf(text, 32),
    pickerPreview: previewOf(text, 84),
    tooltip: `Selected in ${source}: ${previewOf(text, 240)}`,
  };
}
