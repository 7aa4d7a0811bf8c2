import { clsx } from "clsx";
import { Check, Copy, Keyboard } from "lucide-react";
import { create } from "zustand";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { Button } from "../../ui/button.tsx";
import { IconButton } from "../icon-button.tsx";
import { useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";
import type { TypeTargets } from "./type-targets.ts";

const COPIED_MS = 1500;

/** The answer that was copied last, for as long as its button says so. */
const useCopiedAnswer = create<{ copiedKey: string }>(() => ({ copiedKey: "" }));
let copiedTimer: ReturnType<typeof setTimeout> | undefined;

async function handleCopyResult(text: string): Promise<boolean> {
  if (!text.trim()) return false;
  try {
    const { success } = await bridge().writeClipboard(text);
    return success;
  } catch {
    return false;
  }
}

async function copyAnswer(answerKey: string, text: string): Promise<void> {
  if (!(await handleCopyResult(text))) return;
  clearTimeout(copiedTimer);
  useCopiedAnswer.setState({ copiedKey: answerKey });
  copiedTimer = setTimeout(() => useCopiedAnswer.setState({ copiedKey: "" }), COPIED_MS);
}

function typeAnswer(text: string, hwndCandidates: string[]): void {
  const { historySeed, windowInfo } = useCopilotPanelStore.getState();
  const hwnd = historySeed?.windowInfo?.hwnd ?? windowInfo?.hwnd ?? null;
  bridge().copilotChatTypeResult({ text, hwndCandidates, hwnd });
}

interface CopilotMessageActionsProps {
  /** Names the answer among those of all chats. */
  answerKey: string;
  text: string;
  targets: TypeTargets;
  canType: boolean;
  /** Its actions always show and stand in the keyboard's way; those of older answers don't. */
  isLatest: boolean;
}

export function CopilotMessageActions({
  answerKey,
  text,
  targets,
  canType,
  isLatest,
}: CopilotMessageActionsProps) {
  const isCopied = useCopiedAnswer(({ copiedKey }) => copiedKey === answerKey);
  const copyPosition = targets.hwnds.length > 0 ? 3 : 2;
  return (
    <div
      className={clsx(
        "mt-1 flex h-7 items-center gap-1 transition-opacity",
        // Seen by a screen reader all the same.
        !isLatest && "opacity-0 focus-within:opacity-100 group-hover:opacity-100",
      )}
    >
      {canType && (
        <Button
          variant="outline"
          size="sm"
          aria-label="Type into app"
          title="Type into app. Tab to Type first, then Copy."
          tabIndex={isLatest ? 2 : -1}
          onClick={() => typeAnswer(text, targets.hwnds)}
          className="h-7 gap-1.5 px-2 [&_svg]:size-3.5"
        >
          {targets.icon ? <img src={targets.icon} alt="" className="size-3.5" /> : <Keyboard />}
          Type
        </Button>
      )}
      <IconButton
        name={isCopied ? "Copied!" : "Copy"}
        className={clsx(!canType && "-ml-1.5")}
        tabIndex={isLatest ? copyPosition : -1}
        onClick={() => copyAnswer(answerKey, text)}
      >
        <span className="grid [&>*]:col-start-1 [&>*]:row-start-1 [&>*]:transition-opacity">
          <Copy className={clsx(isCopied && "opacity-0")} />
          <Check className={clsx("text-primary", !isCopied && "opacity-0")} />
        </span>
      </IconButton>
    </div>
  );
}
