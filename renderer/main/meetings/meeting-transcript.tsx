import type { KeyboardEvent } from "react";
import { useShallow } from "zustand/shallow";
import { Card } from "../../ui/card.tsx";
import { CardHeading } from "../layout/texts.tsx";
import { useMeetingUiStore } from "../state/meeting-ui-store.ts";
import { TranscriptParagraphs } from "./transcript-paragraphs.tsx";

/** By itself the way there ends wherever something has to be drawn that was out of sight. */
function jumpToEdge(event: KeyboardEvent<HTMLElement>): void {
  const { key, shiftKey, currentTarget: area } = event;
  if (shiftKey || (key !== "End" && key !== "Home")) return;
  event.preventDefault();
  area.scrollTo({ top: key === "End" ? 0 : -area.scrollHeight });
}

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
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keys, also after a click into it
        tabIndex={0}
        onKeyDown={jumpToEdge}
        className="flex h-88 flex-col-reverse overflow-y-auto rounded-b-xl px-5 pb-5 focus-visible:outline-2 focus-visible:outline-ring focus-visible:-outline-offset-2 min-[720px]:h-auto min-[720px]:min-h-0 min-[720px]:flex-1"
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
