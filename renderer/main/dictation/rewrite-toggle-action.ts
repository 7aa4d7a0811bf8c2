import { Redo2, Undo2 } from "lucide-react";
import type { HistoryListItem } from "../../../src/shared/history/history-records.ts";
import type { HistoryItemAction } from "../history/history-item-menu.tsx";

type RestoreText = (text: string, label: string) => void;

/** Offers what was said or what became of it, whichever is not the latest output now. */
export function buildRewriteToggleAction(
  { mode, finalText, originalText }: Pick<HistoryListItem, "mode" | "finalText" | "originalText">,
  engineLastText: string,
  onRestoreText: RestoreText,
): HistoryItemAction | null {
  const rewritten = finalText?.trim();
  const spoken = originalText?.trim();
  if (mode !== "dictation" || !rewritten || !spoken) return null;
  const [label, icon, text] =
    engineLastText.trim() === spoken
      ? (["Redo AI rewrite", Redo2, rewritten] as const)
      : (["Undo AI rewrite", Undo2, spoken] as const);
  return { label, icon, onSelect: () => onRestoreText(text, label) };
}
