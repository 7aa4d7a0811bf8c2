import { memo } from "react";
import { useShallow } from "zustand/shallow";
import type { MeetingUtterance } from "../../../src/shared/history/history-records.ts";
import { formatMeetingTime } from "../../../src/shared/meetings/transcript-text.ts";
import { Card } from "../../ui/card.tsx";
import { CardHeading } from "../layout/texts.tsx";
import { useMeetingUiStore } from "../state/meeting-ui-store.ts";

/** Whoever speaks for an hour says it in one paragraph, which nobody reads and no page draws in time. */
const BLOCKS = /.{1200,1600}?(?:[.!?]\s|[。！？])|.{1600,}?\s|.+/gs;
const BLOCKS_IN_STRETCH = 30;

interface Block {
  speaker: string;
  /** Null where the speaker goes on. */
  start: number | null;
  text: string;
}

interface StretchProps {
  blocks: readonly Block[];
  /** Null while speakers are not told apart. */
  speakerNames: Readonly<Record<string, string>> | null;
}

const toBlocks = ({ speaker, start, text }: MeetingUtterance): Block[] =>
  (text.match(BLOCKS) ?? []).map((part, index) => ({
    speaker,
    start: index === 0 ? start : null,
    text: part,
  }));

function isSameStretch(before: StretchProps, now: StretchProps): boolean {
  return (
    before.speakerNames === now.speakerNames &&
    before.blocks.length === now.blocks.length &&
    before.blocks.every(({ speaker, start, text }, index) => {
      const other = now.blocks[index];
      return speaker === other?.speaker && start === other.start && text === other.text;
    })
  );
}

/** Words arrive several times a second: only the last stretch is drawn anew, and those out of sight never. */
const Stretch = memo(
  ({ blocks, speakerNames }: StretchProps) => (
    <div className="grid gap-3 [contain-intrinsic-size:auto_60rem] [content-visibility:auto]">
      {blocks.map(({ speaker, start, text }, index) => (
        <p
          // biome-ignore lint/suspicious/noArrayIndexKey: a block keeps its place, not its id
          key={index}
          data-speaker={speaker || "Unknown"}
          className="[overflow-wrap:anywhere]"
        >
          {start !== null && (
            <span className="mr-1.5 text-muted-foreground text-xs tabular-nums">
              [{formatMeetingTime(start)}]
            </span>
          )}
          {start !== null && speakerNames && (
            <span className="font-medium">{speakerNames[speaker] || speaker || "Unknown"}: </span>
          )}
          {text}
        </p>
      ))}
    </div>
  ),
  isSameStretch,
);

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
  const blocks = paragraphs.flatMap(toBlocks);
  const stretches = Array.from(
    { length: Math.ceil(blocks.length / BLOCKS_IN_STRETCH) },
    (_, index) => blocks.slice(index * BLOCKS_IN_STRETCH, (index + 1) * BLOCKS_IN_STRETCH),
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
        <div className="mb-auto grid gap-3 leading-relaxed">
          {paragraphs.length === 0 && (
            <p className="text-muted-foreground text-sm italic">{transcriptEmptyText}</p>
          )}
          {stretches.map((stretch, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a stretch keeps its place
            <Stretch key={index} blocks={stretch} speakerNames={speakerNames} />
          ))}
        </div>
      </section>
    </Card>
  );
}
