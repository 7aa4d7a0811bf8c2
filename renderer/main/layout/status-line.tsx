import { clsx } from "clsx";

interface StatusLineProps {
  message: string;
  isError: boolean;
  id?: string;
}

/** Stays in the page without a message too, so that the first one is read out. */
export function StatusLine({ message, isError, id }: StatusLineProps) {
  return (
    <p
      id={id}
      role="status"
      className={clsx(
        "text-sm [overflow-wrap:anywhere]",
        isError ? "text-destructive" : "text-muted-foreground",
        !message && "absolute",
      )}
    >
      {message}
    </p>
  );
}
