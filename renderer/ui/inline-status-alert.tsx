/*
 * Shows a message in a bordered box that screen readers announce, in warning colours if it is an
 * error.
 */
import { clsx } from "clsx";

interface InlineStatusAlertProps {
  /** Nothing is drawn without one. */
  message: string;
  isError?: boolean;
  className?: string;
}

/**
 * `clsx` only joins the classes, so one in `className` that contradicts the look isn't sure to
 * win.
 */
export function InlineStatusAlert({ message, isError = false, className }: InlineStatusAlertProps) {
  if (!message) return null;
  return (
    <p
      role="alert"
      className={clsx(
        "rounded-lg border px-4 py-2.5 text-sm [overflow-wrap:anywhere]",
        isError && "border-destructive/35 bg-destructive/8 text-destructive",
        className,
      )}
    >
      {message}
    </p>
  );
}
