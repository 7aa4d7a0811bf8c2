import { BrushCleaning } from "lucide-react";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
} from "../../ui/alert-dialog.tsx";
import { IconButton } from "../icon-button.tsx";
import { clearOtherChats } from "../tabs/copilot-panel-store.ts";

export function ClearChats({ tabCount }: { tabCount: number }) {
  const others = Math.max(0, tabCount - 1);
  return (
    <AlertDialog>
      <AlertDialogTrigger asChild>
        <IconButton name="Clear other chats" disabled={others === 0}>
          <BrushCleaning />
        </IconButton>
      </AlertDialogTrigger>
      <AlertDialogContent className="max-w-96">
        <AlertDialogHeader>
          <AlertDialogTitle>Clear other chats?</AlertDialogTitle>
          <AlertDialogDescription>
            This will permanently remove {others} other {others === 1 ? "chat" : "chats"}. Your
            current chat will remain unchanged.
          </AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter className="flex-row justify-end">
          <AlertDialogCancel>Cancel</AlertDialogCancel>
          <AlertDialogAction variant="destructive" onClick={clearOtherChats}>
            Clear chats
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
