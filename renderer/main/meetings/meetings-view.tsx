import { DescriptionText } from "../layout/texts.tsx";

/** Stands in the Meetings panel of the window, which brings the frame and the sign-in lock. */
export default function MeetingsView() {
  return <DescriptionText className="m-auto">Meetings can't be recorded yet.</DescriptionText>;
}
