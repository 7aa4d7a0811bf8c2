import type { Size } from "../../../shared/overlay/overlay-geometry.ts";
import type { OverlayToast } from "../../../shared/overlay/overlay-toast.ts";

// The window gets its size before the page has drawn the card, so it is worked out from the texts.
// The widths are those of the widest common letters in the card's type sizes: the card may have
// room to spare, but never too little.
const TITLE_CHARACTER_WIDTH = 7;
const MESSAGE_CHARACTER_WIDTH = 6.2;
const ACTION_CHARACTER_WIDTH = 6.4;

const DEFAULT_WIDTH = 320;
const MIN_WIDTH = 220;
const MAX_WIDTH = 420;
const TITLE_ONLY_HEIGHT = 40;
const ONE_LINE_HEIGHT = 54;
const TWO_LINE_HEIGHT = 70;
export const MAX_TOAST_SIZE: Size = { width: MAX_WIDTH, height: TWO_LINE_HEIGHT };

const ICON_AND_PADDING_WIDTH = 58;
const ICON_BUTTON_WIDTH = 22;
const ACTION_GAP = 4;
const MIN_BUTTON_WIDTH = 48;
const BUTTON_PADDING = 18;
const DESTINATION_WIDTH = 42;

const sizingText = (text: string): string => text.replace(/\s+/g, " ").trim();
const estimateTextWidth = (text: string, characterWidth: number): number =>
  sizingText(text).length * characterWidth;

function estimateToastActionAreaWidth(toast: OverlayToast): number {
  const label = sizingText(toast.action?.label ?? "");
  const widths = [ICON_BUTTON_WIDTH];
  if (label) {
    const labelWidth = estimateTextWidth(label, ACTION_CHARACTER_WIDTH);
    widths.push(Math.max(MIN_BUTTON_WIDTH, labelWidth + BUTTON_PADDING));
  } else if (toast.destination) {
    widths.push(DESTINATION_WIDTH);
  }
  if (sizingText(toast.diagnosticText)) widths.push(ICON_BUTTON_WIDTH);
  return widths.reduce((sum, width) => sum + width) + ACTION_GAP * (widths.length - 1);
}

const chromeWidth = (toast: OverlayToast): number =>
  ICON_AND_PADDING_WIDTH + estimateToastActionAreaWidth(toast);

function estimateToastOverlayWidth(toast: OverlayToast | null): number {
  if (!toast) return DEFAULT_WIDTH;
  const copyWidth = Math.max(
    estimateTextWidth(toast.title, TITLE_CHARACTER_WIDTH),
    estimateTextWidth(toast.message, MESSAGE_CHARACTER_WIDTH),
  );
  // Up, or a message that made the width would not fit into it.
  return Math.ceil(Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, chromeWidth(toast) + copyWidth)));
}

function estimateToastHeight(toast: OverlayToast | null, width: number): number {
  if (!toast || !sizingText(toast.message)) return TITLE_ONLY_HEIGHT;
  const copyWidth = Math.max(1, width - chromeWidth(toast));
  const isOneLine = estimateTextWidth(toast.message, MESSAGE_CHARACTER_WIDTH) <= copyWidth;
  return isOneLine ? ONE_LINE_HEIGHT : TWO_LINE_HEIGHT;
}

export function getToastOverlaySize(toast: OverlayToast | null): Size {
  const width = estimateToastOverlayWidth(toast);
  return { width, height: estimateToastHeight(toast, width) };
}
