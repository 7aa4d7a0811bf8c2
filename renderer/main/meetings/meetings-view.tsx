import { DescriptionText } from "../layout/texts.tsx";
import { useMeetingUiStore } from "../state/meeting-ui-store.ts";
import { MeetingControls, MeetingSetup } from "./meeting-controls.tsx";
import { MeetingSpeakers } from "./meeting-speakers.tsx";
import { MeetingTranscript } from "./meeting-transcript.tsx";

/** Stands in the Meetings panel of the window, which brings the frame and the sign-in lock. */
export default function MeetingLivePanel() {
  // From its start until the next one a meeting has people to be named, and its setup is fixed or done with.
  const hasPeople = useMeetingUiStore(
    ({ snapshot }) => snapshot.captureModeDisabled || snapshot.speakerLabels.length > 0,
  );
  const people = <MeetingSpeakers key="people" />;
  const setup = <MeetingSetup key="setup" />;
  return (
    <div className="flex w-full flex-col gap-4 px-6 pt-6 min-[720px]:min-h-0 min-[720px]:flex-1">
      <h2 className="sr-only">Meetings</h2>
      <DescriptionText>
        Meetings is in beta. Review speaker names and important details before sharing the
        transcript.
      </DescriptionText>
      {/* The transcript's lines have a longest length. What they can't use of a wide window goes to the left. */}
      <div className="grid gap-4 min-[720px]:min-h-0 min-[720px]:flex-1 min-[720px]:grid-cols-[clamp(300px,100vw-876px,464px)_minmax(0,1fr)]">
        {/* Its scroll bar stands between the columns, where room is kept for it. */}
        <div className="grid content-start gap-4 min-[720px]:-mr-3 min-[720px]:overflow-y-auto min-[720px]:pb-6 min-[720px]:[scrollbar-gutter:stable]">
          <MeetingControls />
          {hasPeople ? [people, setup] : [setup, people]}
        </div>
        <MeetingTranscript />
      </div>
    </div>
  );
}
