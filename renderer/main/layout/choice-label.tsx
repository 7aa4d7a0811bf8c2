/*
 * Puts a control and its text into one `label`, so a click on the text works the control too. The
 * highlight follows the control's own `data-state` through CSS, so no checked value has to be
 * passed in.
 */
import type { ReactNode } from "react";
import { classNames } from "../../ui/class-names.ts";
import { CHECKED_HIGHLIGHT } from "./checked-highlight.ts";

interface ChoiceLabelProps {
  label: string;
  /** A radio item or a checkbox. */
  control: ReactNode;
}

export function ChoiceLabel({ label, control }: ChoiceLabelProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is handed in
    <label
      className={classNames(
        "flex min-w-0 cursor-pointer items-center gap-2 rounded-md px-2.5 py-2 text-muted-foreground text-sm transition-colors hover:bg-muted has-data-[state=checked]:text-foreground",
        CHECKED_HIGHLIGHT,
      )}
    >
      {control}
      <span className="truncate">{label}</span>
    </label>
  );
}
