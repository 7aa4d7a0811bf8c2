import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { toast } from "sonner";
import { formatUserFacingErrorText } from "../../../src/shared/errors/user-facing-error.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { IconActionButton } from "../layout/icon-action-button.tsx";
import { showUserFacingErrorToast } from "../state/user-facing-error-toast.ts";
import { reportDictationErrorToEngine } from "../state/voice-commands.ts";

const COPIED_MS = 1200;

interface HistoryCopyButtonProps {
  text: string;
  /** What is copied, such as "Final Text". */
  label: string;
}

export function HistoryCopyButton({ text, label }: HistoryCopyButtonProps) {
  const [copies, setCopies] = useState({ count: 0, isMarked: false });
  const { isMarked } = copies;
  const content = text.trim().toLowerCase();

  useEffect(() => {
    if (!copies.isMarked) return;
    const unmark = () => setCopies(({ count }) => ({ count, isMarked: false }));
    const timer = setTimeout(unmark, COPIED_MS);
    return () => clearTimeout(timer);
  }, [copies]);

  const copy = async () => {
    try {
      const { success } = await bridge().writeClipboard(text);
      if (!success) throw new Error("The clipboard took no text.");
    } catch (error) {
      const operation = `history ${label} copy`;
      reportDictationErrorToEngine(formatUserFacingErrorText(error, operation));
      showUserFacingErrorToast(error, operation);
      return;
    }
    reportDictationErrorToEngine("");
    setCopies(({ count }) => ({ count: count + 1, isMarked: true }));
    toast.success(`${label} copied to clipboard`);
  };

  return (
    <IconActionButton
      tooltip={isMarked ? "Copied!" : `Copy ${label}`}
      aria-label={`Copy ${label}`}
      disabled={content === "" || content === "n/a"}
      onClick={copy}
    >
      {isMarked ? <Check /> : <Copy />}
    </IconActionButton>
  );
}
