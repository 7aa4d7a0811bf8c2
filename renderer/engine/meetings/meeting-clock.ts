import { formatMeetingTime } from "../../../src/shared/meetings/transcript-text.ts";
import { showRuntimeToast } from "../pill/toasts.ts";
import { meetingPill } from "./meeting-pill.ts";
import { getMeetingView, updateMeetingView } from "./meeting-view.ts";

const TICK_MS = 1000;
/** People in a meeting look at the screen's edge now and then. */
const WARNING_MS = 20_000;

const WARNINGS: Readonly<Record<number, string>> = {
  300: "This cloud meeting will stop and save in five minutes.",
  60: "This cloud meeting will stop and save in one minute.",
};

function warnOfEnd(remainingSeconds: number): void {
  const message = WARNINGS[remainingSeconds];
  if (!message) return;
  showRuntimeToast({
    title: "Meeting time remaining",
    message,
    variant: "warning",
    durationMs: WARNING_MS,
    dedupeKey: `meeting:limit_warning:${remainingSeconds}`,
  });
}

/** Counts ticks, not the time of day: a computer that was asleep recorded nothing. */
export function startMeetingClock(allowedSeconds: number | null, onTimeUp: () => void): () => void {
  function tick(): void {
    const elapsedSeconds = getMeetingView().elapsedSeconds + 1;
    updateMeetingView({ elapsedSeconds });
    if (allowedSeconds !== null) {
      const remaining = allowedSeconds - elapsedSeconds;
      if (remaining <= 0) {
        onTimeUp();
        return;
      }
      warnOfEnd(remaining);
    }
    meetingPill.showTime(formatMeetingTime(elapsedSeconds));
  }
  const timer = setInterval(tick, TICK_MS);
  meetingPill.showTime(formatMeetingTime(0));
  return () => clearInterval(timer);
}
