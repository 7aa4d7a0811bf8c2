import { useShallow } from "zustand/shallow";
import { Card } from "../../ui/card.tsx";
import { CardHeading } from "../layout/texts.tsx";
import { useMeetingUiStore } from "../state/meeting-ui-store.ts";
import { TranscriptParagraphs } from "./transcript-paragraphs.tsx";

export function MeetingTranscript() {
  const { paragraphs, transcriptEmptyText } = useMeetingUiStore(
    useShallow(({ snapshot: { paragraphs, transcriptEmptyText } }) => ({
      paragraphs,
      transcriptEmptyText,
    })),
  );
  const speakerNames = useMeetingUiStore(
    useShallow(({ snapshot }) => (snapshot.identifySpeakers ? snapshot.speakerNames : null)),
  );
  return (
    <Card className="mb-6 flex min-h-0 flex-col">
      <CardHeading className="px-5 pt-5 pb-3">Live Transcript</CardHeading>
      {/* Drawn from its end, so that the newest words stay in view until somebody reads back. */}
      <section
        id="meeting-transcript"
        aria-label="Live transcript"
        className="flex h-88 flex-col-reverse overflow-y-auto px-5 pb-5 min-[720px]:h-auto min-[720px]:min-h-0 min-[720px]:flex-1"
      >
        <div className="mb-auto grid max-w-3xl gap-3 leading-relaxed">
          {paragraphs.length === 0 && (
            <p className="text-muted-foreground text-sm italic">{transcriptEmptyText}</p>
          )}
          <TranscriptParagraphs paragraphs={paragraphs} speakerNames={speakerNames} />
        </div>
      </section>
    </Card>
  );
}
