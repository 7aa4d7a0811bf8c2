import type { OverlayAppBadge } from "../../../src/shared/overlay/overlay-session.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import type { ScreenshotSeed, WindowNames } from "../copilot/active-window-source.ts";

type BadgeSeed = Pick<ScreenshotSeed, "name" | "appName" | "appIconDataUrl">;

/** What the pill shows of the application that a request is about. */
export function buildCopilotAppBadge(
  window: WindowNames | null,
  seed: BadgeSeed | null,
): OverlayAppBadge {
  const iconDataUrl = trimmed(seed?.appIconDataUrl);
  const name =
    trimmed(seed?.appName) ||
    trimmed(window?.processName) ||
    trimmed(seed?.name) ||
    trimmed(window?.title);
  const label = name || "Copilot";
  return {
    iconDataUrl,
    label,
    letter: [...label][0]?.toUpperCase() ?? "C",
    // What the system doesn't name by now it never will.
    loading: false,
  };
}
