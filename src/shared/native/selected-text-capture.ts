import type { ActiveWindowInfo } from "./active-window-info.ts";

type SelectedTextStatus = "ok" | "empty" | "unsupported" | "error" | "source_changed";

export type SelectedTextReading = {
  status: SelectedTextStatus;
  available: boolean;
  text: string;
  truncated: boolean;
  /** "uia_textpattern", "clipboard_ctrl_c", "none", or the context reader's own name for its way. */
  method: string;
  clipboardChanged: boolean;
  clipboardRestored: boolean;
  error: string | null;
  elapsedMs: number;
};

/** A reading, together with the window that it came from. */
export type SelectedTextCapture = SelectedTextReading & {
  sourceIdentity: string;
  windowInfo: ActiveWindowInfo | null;
  capturedAtMs: number;
};

export type SelectedTextCaptureOptions = {
  allowClipboardFallback?: boolean;
  targetHwnd?: string;
};

/** Nothing read, unless the overrides say otherwise. */
export function createSelectedTextCaptureResult(
  overrides: Partial<SelectedTextReading> = {},
): SelectedTextReading {
  return {
    status: "error",
    available: false,
    text: "",
    truncated: false,
    method: "none",
    clipboardChanged: false,
    clipboardRestored: true,
    error: null,
    elapsedMs: 0,
    ...overrides,
  };
}
