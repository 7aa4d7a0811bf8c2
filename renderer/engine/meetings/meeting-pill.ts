import { setMeetingPill } from "../pill/overlay-publication.ts";

export const meetingPill = {
  showStarting: () => {
    const text = "Starting meeting...";
    setMeetingPill({
      phase: "starting",
      mode: "meeting",
      text,
      overlay: { statusText: text, latched: true },
    });
  },
  showTime: (meetingTimerText: string) =>
    setMeetingPill({
      phase: "recording",
      mode: "meeting",
      text: "Meeting",
      overlay: { meetingTimerText },
    }),
  showFinalizing: () => {
    const text = "Finalizing meeting...";
    setMeetingPill({ phase: "processing", mode: "meeting", text, overlay: { statusText: text } });
  },
  hide: () => setMeetingPill(null),
};
