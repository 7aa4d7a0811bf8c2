import { Redo2, Undo2 } from "lucide-react";
import type { HistoryListItem } from "../../../src/shared/history/history-records.ts";
import type { HistoryItemAction } from "../history/history-item-menu.tsx";

type RewrittenItem = Pick<HistoryListItem, "mode" | "finalText" | "originalText">;
type RestoreText = (text: string, label: string) => void;

function readBothTexts({ mode, finalText, originalText }: RewrittenItem) {
  const rewritten = finalText?.trim();
  const spoken = originalText?.trim();
  return mode === "dictation" && rewritten && spoken ? { rewritten, spoken } : null;
}

/** Whether the latest output is what was said, and no longer what became of it. */
export const isRewriteUndone = (item: RewrittenItem, engineLastText: string): boolean =>
  readBothTexts(item)?.spoken === engineLastText.trim();

/** Offers what was said or what became of it, whichever is not the latest output now. */
export function buildRewriteToggleAction(
  item: RewrittenItem,
  engineLastText: string,
  onRestoreText: RestoreText,
): HistoryItemAction | null {
  const texts = readBothTexts(item);
  if (!texts) return null;
  const [label, icon, text] = isRewriteUndone(item, engineLastText)
    ? (["Redo AI rewrite", Redo2, texts.rewritten] as const)
    : (["Undo AI rewrite", Undo2, texts.spoken] as const);
  return { label, icon, onSelect: () => onRestoreText(text, label) };
}
