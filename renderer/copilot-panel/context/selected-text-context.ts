import type { SelectedTextSeed } from "../../../src/shared/copilot/panel-messages.ts";
import { normalizeSelectedTextSeed } from "../../../src/shared/copilot/panel-payloads.ts";
import { buildStableWindowIdentity } from "../../../src/shared/copilot/window-identity.ts";
import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import type { SelectedTextCapture } from "../../../src/shared/native/selected-text-capture.ts";
import type { TabFields } from "../tabs/copilot-panel-tab.ts";

// Selected text belongs to the window it was selected in. What the user took off stays off, until
// another text is selected there or another window comes to the front.

type TextFields = Pick<
  TabFields,
  "windowInfo" | "selectedTextContext" | "suppressedSelectedTextContext"
>;
type AnyCapture = SelectedTextCapture | SelectedTextSeed;

const NO_TEXT = { selectedTextContext: null, suppressedSelectedTextContext: null };

export function mergeSelectedTextCapture(
  tab: TextFields,
  capture: AnyCapture | null | undefined,
): Partial<TextFields> {
  if (!capture) return {};
  const { selectedTextContext: selected, suppressedSelectedTextContext: suppressed } = tab;
  const { status, windowInfo } = capture;
  const newWindow = windowInfo ? { windowInfo } : {};
  if (status === "source_changed" || status === "empty") return { ...newWindow, ...NO_TEXT };
  if (status === "unsupported" || status === "error") {
    const isKnown = [selected, suppressed].some(
      (text) => text?.sourceIdentity === capture.sourceIdentity,
    );
    return isKnown ? newWindow : { ...newWindow, ...NO_TEXT };
  }
  const seed = normalizeSelectedTextSeed(capture);
  if (!seed) return {};
  if (selected && selected.capturedAtMs > seed.capturedAtMs) {
    return { windowInfo: selected.windowInfo };
  }
  // Read again every second or so: the same text must not count as a change.
  if (isSameText(suppressed, seed)) return { windowInfo: seed.windowInfo };
  return {
    windowInfo: seed.windowInfo,
    selectedTextContext: isSameText(selected, seed) ? selected : seed,
    suppressedSelectedTextContext: null,
  };
}

const isSameText = (one: SelectedTextSeed | null, other: SelectedTextSeed): boolean =>
  one?.sourceIdentity === other.sourceIdentity && one.text === other.text;

export function clearSelectedTextOnWindowChange(
  tab: TextFields,
  windowInfo: ActiveWindowInfo,
): Partial<TextFields> {
  const identity = buildStableWindowIdentity(windowInfo);
  const isFromElsewhere = [tab.selectedTextContext, tab.suppressedSelectedTextContext].some(
    (text) => text && identity && text.sourceIdentity !== identity,
  );
  return isFromElsewhere ? { windowInfo, ...NO_TEXT } : { windowInfo };
}
