import { CircleAlert } from "lucide-react";
import { Badge } from "../../ui/badge.tsx";
import { classNames } from "../../ui/class-names.ts";

const SPOKEN = "bg-primary/12";
const ASKED = "bg-violet-500/15";

const MODE_COLOURS: Record<string, string> = {
  transcription: SPOKEN,
  dictation: SPOKEN,
  copilot: ASKED,
  "copilot-chat": ASKED,
  meeting: "bg-amber-500/20",
};

/** Holds the word in lower case, as it is stored, and shows it with a capital. */
export function HistoryModeBadge({ mode = "transcription" }: { mode?: string | undefined }) {
  const word = mode.toLowerCase();
  return (
    <Badge variant="secondary" className={classNames("capitalize", MODE_COLOURS[word])}>
      {word.replace("-", " ")}
    </Badge>
  );
}

const STATUS_COLOURS: Record<string, string> = {
  // Quiet: a list with a few of them must not shout.
  error: "bg-destructive/8 text-destructive",
  success: "bg-emerald-500/15",
};

export function HistoryStatusBadge({ status = "success" }: { status?: string | undefined }) {
  const word = status.toLowerCase();
  return (
    <Badge
      variant={word === "pending" ? "outline" : "secondary"}
      className={classNames("capitalize", STATUS_COLOURS[word])}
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
