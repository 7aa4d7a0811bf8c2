/*
 * Pairs a title and description with a control and puts further content below. Every part is
 * optional, but the text column is drawn even when empty, so a lone control still keeps to its
 * side.
 */
import type { ReactNode } from "react";
import { classNames } from "../../ui/class-names.ts";
import { RowDescription, RowTitle } from "./texts.tsx";

interface SettingsRowProps {
  title?: ReactNode;
  description?: ReactNode;
  control?: ReactNode;
  /**
   * Drawn without a wrapper: each element becomes a cell of the outer grid, across the full width
   * and with the same gap.
   */
  children?: ReactNode;
  className?: string;
}

/** What it is on the left, its control on the right; on narrow windows one below the other. */
export function SettingsRow({
  title,
  description,
  control,
  children,
  className,
}: SettingsRowProps) {
  return (
    <div className={classNames("grid gap-3", className)}>
      <div className="flex flex-col gap-3 sm:flex-row sm:items-center sm:justify-between sm:gap-6">
        <div className="grid min-w-0 gap-0.5">
          {title && <RowTitle>{title}</RowTitle>}
          {description && <RowDescription>{description}</RowDescription>}
        </div>
        {control && <div className="flex shrink-0 items-center sm:justify-end">{control}</div>}
      </div>
      {children}
    </div>
  );
}
