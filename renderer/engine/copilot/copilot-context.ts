import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import type { SelectedTextCapture } from "../../../src/shared/native/selected-text-capture.ts";

/** The picture of the window that a spoken question is about. */
export interface ScreenshotSeed {
  sourceId: string;
  name: string;
  type: "window" | "screen";
  dataUrl: string;
  appName: string;
  appIconDataUrl: string;
}

/** What surrounds a spoken question. The captures run on while it is spoken and never reject. */
export interface CopilotContextSnapshot {
  windowInfoPromise: Promise<ActiveWindowInfo | null>;
  selectedTextPromise: Promise<SelectedTextCapture>;
  screenshotPromise: Promise<ScreenshotSeed | null>;
  stageTimings: TraceDetail[];
}
