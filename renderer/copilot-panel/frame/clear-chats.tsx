import { BrushCleaning } from "lucide-react";
import { useState } from "react";
import { AlertDialogAction } from "../../ui/alert-dialog.tsx";
import { ConfirmDialog } from "../../ui/confirm-dialog.tsx";
import { focusInputWhenIdle } from "../conversation/question-inputs.ts";
import { IconButton } from "../icon-button.tsx";
import { clearOtherChats } from "../tabs/copilot-panel-store.ts";

export function ClearChats({ tabCount }: { tabCount: number }) {
  const [isAsking, setIsAsking] = useState(false);
  const others = Math.max(0, tabCount - 1);
  return (
    <>
      <IconButton
        name="Clear other chats"
        disabled={others === 0}
        onClick={() => setIsAsking(true)}
      >
        <BrushCleaning />
      </IconButton>
      <ConfirmDialog
        open={isAsking}
        title="Clear other chats?"
        description={`This will permanently remove ${others} other ${others === 1 ? "chat" : "chats"}. Your current chat will remain unchanged.`}
        action={
          <AlertDialogAction variant="destructive" onClick={clearOtherChats}>
            Clear chats
          </AlertDialogAction>
        }
        onClose={() => setIsAsking(false)}
        // With no other chat left, the button that asked can't take the focus back.
        {...(others === 0 ? { onClosed: focusInputWhenIdle } : {})}
      />
    </>
  );
}
