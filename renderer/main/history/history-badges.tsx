import { CircleAlert } from "lucide-react";
import { Badge } from "../../ui/badge.tsx";
import { classNames } from "../../ui/class-names.ts";

const SPOKEN = "bg-primary/12";

const MODE_COLOURS: Record<string, string> = {
  transcription: SPOKEN,
  dictation: SPOKEN,
  copilot: "bg-violet-500/15",
  meeting: "bg-amber-500/20",
};

interface HistoryModeBadgeProps {
  mode?: string | undefined;
  className?: string;
}

/** Holds the word in lower case, as it is stored, and shows it with a capital. */
export function HistoryModeBadge({ mode = "transcription", className }: HistoryModeBadgeProps) {
  const word = mode.toLowerCase();
  return (
    <Badge variant="secondary" className={classNames("capitalize", MODE_COLOURS[word], className)}>
      {word}
    </Badge>
  );
}

export function HistoryStatusBadge({ status = "success" }: { status?: string | undefined }) {
  const word = status.toLowerCase();
  const variant = word === "error" ? "destructive" : word === "pending" ? "outline" : "secondary";
  return (
    <Badge
      variant={variant}
      className={classNames("capitalize", word === "success" && "bg-emerald-500/15")}
    >
      {word}
    </Badge>
  );
}

export function HistoryFailedStatusIcon({ status = "success" }: { status?: string | undefined }) {
  if (!["error", "failed"].includes(status.toLowerCase())) return null;
  return (
    <span role="img" aria-label="Failed" title="Failed" className="text-destructive">
      <CircleAlert className="size-4" />
    </span>
  );
}
