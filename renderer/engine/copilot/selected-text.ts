import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import {
  createSelectedTextCaptureResult,
  type SelectedTextCapture,
  type SelectedTextStatus,
} from "../../../src/shared/native/selected-text-capture.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { isRecord } from "../../../src/shared/value-limits.ts";

const STATUSES: readonly SelectedTextStatus[] = [
  "ok",
  "empty",
  "unsupported",
  "error",
  "source_changed",
];

export function createEmptySelectedTextCapture(
  overrides: Partial<SelectedTextCapture> = {},
): SelectedTextCapture {
  return {
    ...createSelectedTextCaptureResult(),
    sourceIdentity: "",
    windowInfo: null,
    capturedAtMs: 0,
    ...overrides,
  };
}

const wholeMs = (value: unknown): number =>
  typeof value === "number" && Number.isFinite(value) && value > 0 ? Math.round(value) : 0;

export function normalizeSelectedTextCapture(value: unknown): SelectedTextCapture {
  const given = isRecord(value) ? value : {};
  const text = typeof given.text === "string" ? given.text : "";
  const available = given.available === true && text.trim() !== "";
  const clipboardChanged = Boolean(given.clipboardChanged);
  return {
    status: STATUSES.find((status) => status === given.status) ?? (available ? "ok" : "error"),
    available,
    text: available ? text : "",
    truncated: Boolean(given.truncated),
    method: trimmed(given.method) || (available ? "unknown" : "none"),
    clipboardChanged,
    clipboardRestored: Boolean(given.clipboardRestored ?? !clipboardChanged),
    error: trimmed(given.error) || null,
    elapsedMs: wholeMs(given.elapsedMs),
    sourceIdentity: trimmed(given.sourceIdentity),
    windowInfo: isRecord(given.windowInfo) ? (given.windowInfo as ActiveWindowInfo) : null,
    capturedAtMs: wholeMs(given.capturedAtMs),
  };
}
