import { Redo2, Undo2 } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { HistoryListItem } from "../../../src/shared/history/history-records.ts";
import type { HistoryItemAction } from "../history/history-item-menu.tsx";
import { reportLastTranscriptionToEngine } from "../state/voice-commands.ts";

interface RewriteToggle {
  /** Then what was said counts, and no longer what became of it. */
  isUndone: boolean;
  /** Null where there is nothing to choose between. */
  action: HistoryItemAction | null;
}

/** Makes what was said the latest output, or again what became of it. */
export function useRewriteToggle(item: HistoryListItem): RewriteToggle {
  // Another try gives the entry another request, and its own text counts again.
  const [undoneRequestId, setUndoneRequestId] = useState("");
  const { requestId, mode } = item;
  const isUndone = undoneRequestId === requestId;
  const rewritten = item.finalText?.trim();
  const spoken = item.originalText?.trim();
  if (mode !== "dictation" || !rewritten || !spoken || rewritten === spoken) {
    return { isUndone: false, action: null };
  }
  const [label, icon, text] = isUndone
    ? (["Redo AI rewrite", Redo2, rewritten] as const)
    : (["Undo AI rewrite", Undo2, spoken] as const);
  const onSelect = () => {
    setUndoneRequestId(isUndone ? "" : requestId);
    reportLastTranscriptionToEngine(text, requestId);
    toast.success(`${label} restored from history.`);
  };
  return { isUndone, action: { label, icon, onSelect } };
}
