import {
  createSelectedTextCaptureResult,
  type SelectedTextCapture,
} from "../../../src/shared/native/selected-text-capture.ts";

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
