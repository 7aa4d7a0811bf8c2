import { AlertDialogAction } from "../../ui/alert-dialog.tsx";
import { ConfirmDialog, type ConfirmDialogProps } from "../../ui/confirm-dialog.tsx";

type DiscardSettingsDialogProps = Pick<ConfirmDialogProps, "open" | "onClose" | "onClosed"> & {
  onDiscard: () => void;
};

export default function DiscardSettingsDialog({
  onDiscard,
  ...dialog
}: DiscardSettingsDialogProps) {
  return (
    <ConfirmDialog
      {...dialog}
      title="Discard unsaved changes?"
      description="You have unsaved changes in this Settings page. Leaving Settings will discard them."
      cancelLabel="Stay here"
      action={
        <AlertDialogAction variant="destructive" onClick={onDiscard}>
          Discard and leave
        </AlertDialogAction>
      }
    />
  );
}
