import type { ReactNode } from "react";
import { classNames } from "./class-names.ts";
import { Label } from "./label.tsx";

interface FieldProps {
  label: string;
  /** The id of the control that the label belongs to. */
  htmlFor: string;
  description?: string;
  /** What is wrong with the value; the description stays. */
  error?: string;
  children: ReactNode;
  className?: string;
}

/** A labelled control. Name it by `${htmlFor}-hint` in aria-describedby to have the hint read. */
export function Field({ label, htmlFor, description, error, children, className }: FieldProps) {
  return (
    <div className={classNames("grid content-start gap-1.5", className)}>
      <Label htmlFor={htmlFor}>{label}</Label>
      {children}
      <p id={`${htmlFor}-hint`} aria-live="polite" className="text-muted-foreground text-xs">
        {description}
        {error && <span className="block text-destructive">{error}</span>}
      </p>
    </div>
  );
}
