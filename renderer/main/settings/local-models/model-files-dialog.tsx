import { LoaderCircle } from "lucide-react";
import { AlertDialogAction } from "../../../ui/alert-dialog.tsx";
import { ConfirmDialog } from "../../../ui/confirm-dialog.tsx";
import type {
  ModelFilesDialog as DialogState,
  ModelTarget,
  useModelFiles,
} from "./local-model-files.ts";

const REMOVAL_CONSEQUENCES: Record<ModelTarget["kind"], string> = {
  cleanup: "Local dictation will stop polishing text on this computer.",
  dictation: "Local Dictation will stop working on this computer.",
};

function describeDialog(dialog: DialogState): { title: string; description: string } {
  const { label, sizeLabel } = dialog.target.model;
  if (dialog.about === "removal") {
    const consequence = REMOVAL_CONSEQUENCES[dialog.target.kind];
    return {
      title: `Remove ${label}?`,
      description: `${consequence} Removing frees ${sizeLabel}.`,
    };
  }
  return {
    checking: {
      title: "Checking files…",
      description: "Tovrin is checking each downloaded model file for problems.",
    },
    healthy: {
      title: "No problems found",
      description: `Every file in ${label} is intact. If it still is not working, downloading it again is the next thing to try.`,
    },
    damaged: {
      title: "Some files are damaged",
      description: `Some files in ${label} are damaged. Downloading it again replaces them.`,
    },
  }[dialog.phase];
}

export function ModelFilesDialog({ files }: { files: ReturnType<typeof useModelFiles> }) {
  const { dialog, close, remove, downloadAgain } = files;
  if (!dialog) return null;
  const { title, description } = describeDialog(dialog);
  const isChecking = dialog.about === "check" && dialog.phase === "checking";
  const action =
    dialog.about === "removal" ? (
      <AlertDialogAction variant="destructive" onClick={() => remove(dialog.target)}>
        Remove model
      </AlertDialogAction>
    ) : (
      !isChecking && (
        <AlertDialogAction onClick={() => downloadAgain(dialog.target)}>
          Download again
        </AlertDialogAction>
      )
    );
  return (
    <ConfirmDialog
      open
      title={
        <span className="flex items-center gap-2">
          {isChecking && <LoaderCircle aria-hidden className="size-4 animate-spin" />}
          {title}
        </span>
      }
      description={isChecking ? <span className="sr-only">{description}</span> : description}
      cancelLabel={dialog.about === "removal" ? "Cancel" : "Close"}
      action={action}
      onClose={close}
    />
  );
}
