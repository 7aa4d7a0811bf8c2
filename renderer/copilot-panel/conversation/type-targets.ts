import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { ConversationTurn, TabFields } from "../tabs/copilot-panel-tab.ts";

export type TypeTargets = {
  hwnds: string[];
  /** The application's icon of the first; empty when none is known. */
  icon: string;
};

/** The windows that an answer may be typed into, the likeliest first. */
export function collectTypeTargetHwnds({
  screenshots,
  historySeed,
  windowInfo,
  conversationHistory,
}: TabFields): string[] {
  // Nowhere else can one be brought to the front.
  if (bridge().platform !== "win32") return [];
  const question = conversationHistory.findLast((turn) => turn.role === "user");
  const asked = historySeed?.windowInfo?.hwnd;
  const handles = [
    // An answer about selected text belongs where that was selected, whatever else was shown.
    question?.contextSummary?.selectedText && asked,
    ...screenshots.map(({ hwnd }) => hwnd),
    asked,
    windowInfo?.hwnd,
  ];
  return [...new Set(handles.filter((hwnd): hwnd is string => !!hwnd?.trim()))];
}

export function resolveTypeTargetIcon(
  { screenshots, availableScreenshotSources }: TabFields,
  hwnd: string | undefined,
): string {
  if (!hwnd) return "";
  const iconIn = (sources: TabFields["availableScreenshotSources"]) =>
    sources.find((source) => source.hwnd === hwnd)?.appIconDataUrl;
  return iconIn(screenshots) || iconIn(availableScreenshotSources) || "";
}

/** What an answer allows. Questions and failures allow nothing. */
export function getTurnActions(turn: ConversationTurn, { hwnds }: Pick<TypeTargets, "hwnds">) {
  const copyText = turn.role === "assistant" && turn.errorMessage === null ? turn.content : "";
  const canCopy = copyText.trim() !== "";
  const isForApp = turn.role === "assistant" && turn.outputType === "paste";
  return { copyText, canCopy, canType: canCopy && isForApp && hwnds.length > 0 };
}

/** -1 when there is nothing to copy. */
export function findLatestActionableMessageIndex(turns: readonly ConversationTurn[]): number {
  return turns.findLastIndex((turn) => getTurnActions(turn, { hwnds: [] }).canCopy);
}
