import type { DesktopSource } from "../../../src/shared/copilot/desktop-sources.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import {
  isScreen,
  normalizeScreenshotSource,
  photographSource,
  type ScreenshotSeed,
  selectScreenshotFromSources,
  type WindowNames,
} from "./active-window-source.ts";

type PicturedWindow = WindowNames & Partial<Pick<ActiveWindowInfo, "displayId">>;

/** The screen that a window is on; the first one where nobody knows. */
function selectDisplayScreenshotSource(
  window: PicturedWindow | null,
  sources: readonly DesktopSource[],
): ScreenshotSeed {
  const screens = sources.filter(isScreen);
  const screen = screens.find(({ displayId }) => displayId === window?.displayId) ?? screens[0];
  if (!screen) throw new Error("No screen sources available.");
  return normalizeScreenshotSource(screen);
}

/** Empty when the system draws no picture of it. */
const photograph = (source: ScreenshotSeed): Promise<string> =>
  photographSource(source).then(
    ({ dataUrl }) => dataUrl,
    () => "",
  );

/** A picture of the window or, where it has none, of the screen that it is on. */
export async function captureActiveWindowScreenshot(
  window: PicturedWindow | null,
): Promise<string> {
  const failures: string[] = [];
  for (const [kind, select] of [
    ["window", selectScreenshotFromSources],
    ["screen", selectDisplayScreenshotSource],
  ] as const) {
    try {
      const picture = await photograph(select(window, await bridge().getDesktopSources([kind])));
      if (picture) {
        if (kind === "screen") {
          console.warn("Screenshot capture: using display fallback.", failures[0]);
        }
        return picture;
      }
      failures.push(`${kind}=empty thumbnail`);
    } catch (error) {
      failures.push(`${kind}=${errorMessage(error)}`);
    }
  }
  throw new Error(`Active-window screenshot unavailable. ${failures.join(" ")}`);
}
