import { memo } from "react";
import { formatMeetingTime } from "../../../src/shared/meetings/transcript-text.ts";
import { Card } from "../../ui/card.tsx";
import { CardHeading } from "../layout/texts.tsx";
import { useMeetingUiStore } from "../state/meeting-ui-store.ts";

interface ParagraphProps {
  speaker: string;
  /** Empty while speakers are not told apart. */
  name: string;
  time: string;
  text: string;
}

/** Each word brings the whole transcript anew; only what changed is drawn. */
const Paragraph = memo(({ speaker, name, time, text }: ParagraphProps) => (
  <p
    data-speaker={speaker || "Unknown"}
    className="[contain-intrinsic-size:auto_3rem] [content-visibility:auto] [overflow-wrap:anywhere]"
  >
    <span className="mr-1.5 text-muted-foreground text-xs tabular-nums">[{time}]</span>
    {name && <span className="font-medium">{name}: </span>}
    {text}
  </p>
));

export function MeetingTranscript() {
  const { paragraphs, identifySpeakers, speakerNames, transcriptEmptyText } = useMeetingUiStore(
    ({ snapshot }) => snapshot,
  );
  const nameOf = (speaker: string) => speakerNames[speaker] || speaker || "Unknown";
  return (
    <Card className="mb-6 flex min-h-0 flex-col">
      <CardHeading className="px-5 pt-5 pb-3">Live Transcript</CardHeading>
      {/* Drawn from its end, so that the newest words stay in view until somebody reads back. */}
      <section
        id="meeting-transcript"
        aria-label="Live transcript"
        className="flex h-88 flex-col-reverse overflow-y-auto px-5 pb-5 min-[720px]:h-auto min-[720px]:min-h-0 min-[720px]:flex-1"
      >
        <div className="mb-auto grid gap-3 leading-relaxed">
          {paragraphs.length === 0 && (
            <p className="text-muted-foreground text-sm italic">{transcriptEmptyText}</p>
          )}
          {paragraphs.map(({ speaker, start, text }, index) => (
            <Paragraph
              // biome-ignore lint/suspicious/noArrayIndexKey: a paragraph keeps its place, not its id
              key={index}
              speaker={speaker}
              name={identifySpeakers ? nameOf(speaker) : ""}
              time={formatMeetingTime(start)}
              text={text}
            />
          ))}
        </div>
      </section>
    </Card>
  );
}
