import { Pencil, X } from "lucide-react";
import { classNames } from "../../ui/class-names.ts";
import { Keycap } from "../../ui/keycap.tsx";
import { ShortcutKeycaps } from "../../ui/shortcut-keycaps.tsx";
import { IconActionButton } from "../layout/icon-action-button.tsx";

interface ShortcutFieldProps {
  /** What the shortcut is for. */
  title: string;
  shortcut: string;
  isRecording: boolean;
  /** What is to be pressed while it records. */
  prompt: string;
  /** What its button edits, as in "Edit shortcut". */
  subject: string;
  onEdit: () => void;
}

export function ShortcutField(props: ShortcutFieldProps) {
  const { title, shortcut, isRecording, prompt, subject, onEdit } = props;
  const action = isRecording ? `Cancel recording ${subject}` : `Edit ${subject}`;
  return (
    <fieldset
      aria-label={title}
      className={classNames(
        "flex min-h-11 w-64 items-center justify-between gap-3 rounded-md border py-1 pr-1 pl-3 transition-colors",
        isRecording && "border-primary",
      )}
    >
      {isRecording ? <Keycap>{prompt}</Keycap> : <ShortcutKeycaps shortcut={shortcut} />}
      <IconActionButton variant="ghost" aria-label={action} tooltip={action} onClick={onEdit}>
        {isRecording ? <X /> : <Pencil />}
      </IconActionButton>
    </fieldset>
  );
}
