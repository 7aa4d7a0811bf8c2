/*
 * Lays out a control beside its title and description and makes the whole row its label. The
 * highlight follows the control's `data-state`, so the row isn't told whether it is checked.
 */
import type { ReactNode } from "react";
import { classNames } from "../../ui/class-names.ts";
import { CHECKED_HIGHLIGHT } from "./checked-highlight.ts";
import { RowDescription, RowTitle } from "./texts.tsx";

interface SettingsCheckboxRowProps {
  title: ReactNode;
  description?: ReactNode;
  /**
   * Must carry the id given as `htmlFor`. With that attribute set, a label doesn't fall back to
   * the control inside it.
   */
  control: ReactNode;
  /** The control's id: a click anywhere on the row works the control. */
  htmlFor: string;
}

export function SettingsCheckboxRow({
  title,
  description,
  control,
  htmlFor,
}: SettingsCheckboxRowProps) {
  return (
    <label
      htmlFor={htmlFor}
      className={classNames(
        "flex cursor-pointer gap-3 rounded-lg p-3 transition-colors hover:bg-muted",
        CHECKED_HIGHLIGHT,
      )}
    >
      <span className="flex h-6 shrink-0 items-center">{control}</span>
      <div className="grid min-w-0 gap-0.5">
        <RowTitle>{title}</RowTitle>
        {description && <RowDescription>{description}</RowDescription>}
      </div>
    </label>
  );
}
