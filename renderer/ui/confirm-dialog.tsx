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
  /** Stands between the question and the answers. */
  children?: ReactNode;
  /** Follows either answer. */
  onClose: () => void;
  /** Puts the focus elsewhere than back to where it was. */
  onClosed?: () => void;
}

/** Asks once before something is lost. */
export function ConfirmDialog({
  open,
  title,
  description,
  action,
  cancelLabel = "Cancel",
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
    <AlertDialog open={open} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <AlertDialogContent onCloseAutoFocus={moveFocus}>
        <AlertDialogHeader>
          <AlertDialogTitle>{title}</AlertDialogTitle>
          <AlertDialogDescription>{description}</AlertDialogDescription>
        </AlertDialogHeader>
        {children}
        <AlertDialogFooter>
          <AlertDialogCancel>{cancelLabel}</AlertDialogCancel>
          {action}
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
