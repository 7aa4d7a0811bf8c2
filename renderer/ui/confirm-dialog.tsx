import type { ReactNode } from "react";
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "./alert-dialog.tsx";

export interface ConfirmDialogProps {
  open: boolean;
  title: ReactNode;
  description: ReactNode;
  /** Goes ahead: an `AlertDialogAction`, which also closes the dialog, or a button that doesn't. */
  action: ReactNode;
  cancelLabel?: string;
  /** While the action runs, the question can't be left. */
  isBusy?: boolean;
  /** Stands between the question and the answers. */
  children?: ReactNode;
  /** Follows either answer. */
  onClose: () => void;
  /** Puts the focus elsewhere than back to where it was. */
  onClosed?: (() => void) | undefined;
}

/** Asks once before something is lost. */
export function ConfirmDialog({
  open,
  title,
  description,
  action,
  cancelLabel = "Cancel",
  isBusy = false,
  children,
  onClose,
  onClosed,
}: ConfirmDialogProps) {
  const moveFocus = (event: Event) => {
    if (!onClosed) return;
    event.preventDefault();
    onClosed();
  };
  return (
    <AlertDialog open={open} onOpenChange={(isOpen) => !isOpen && !isBusy && onClose()}>
      <AlertDialogContent onCloseAutoFocus={moveFocus}>
        <AlertDialogHeader>
          <AlertDialogTitle>{title}</AlertDialogTitle>
          <AlertDialogDescription>{description}</AlertDialogDescription>
        </AlertDialogHeader>
        {children}
        <AlertDialogFooter>
          <AlertDialogCancel disabled={isBusy}>{cancelLabel}</AlertDialogCancel>
          {action}
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
