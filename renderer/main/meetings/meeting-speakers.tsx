import { useState } from "react";
import { Card } from "../../ui/card.tsx";
import { Input } from "../../ui/input.tsx";
import { CardHeading, DescriptionText } from "../layout/texts.tsx";
import { useMeetingUiStore } from "../state/meeting-ui-store.ts";
import { askEngine } from "./ask-engine.ts";

function SpeakerName({ label, name }: { label: string; name: string }) {
  // The engine trims what it gets, and answers later than people type.
  const [typed, setTyped] = useState<string | null>(null);
  const id = `meeting-speaker-${label.toLowerCase().replace(/[^a-z0-9]+/g, "-")}`;
  return (
    <li className="grid gap-1">
      <label
        htmlFor={id}
        className={`text-sm ${label === "You" ? "text-primary" : "text-muted-foreground"}`}
      >
        {label}
      </label>
      <Input
        id={id}
        placeholder="Enter name"
        value={typed ?? name}
        onChange={({ target }) => {
          setTyped(target.value);
          askEngine("setMeetingSpeakerName", label, target.value);
        }}
        onBlur={() => setTyped(null)}
      />
    </li>
  );
}

export function MeetingSpeakers() {
  const { identifySpeakers, speakerLabels, speakerNames } = useMeetingUiStore(
    ({ snapshot }) => snapshot,
  );
  if (!identifySpeakers) return null;
  return (
    <Card className="@container grid gap-3 p-5">
      <CardHeading>Speakers</CardHeading>
      {speakerLabels.length === 0 && (
        <DescriptionText>
          Names appear here once the meeting starts and Tovrin has heard each person.
        </DescriptionText>
      )}
      <ul id="meeting-speakers" className="grid @sm:grid-cols-2 gap-3 empty:hidden">
        {speakerLabels.map((label) => (
          <SpeakerName key={label} label={label} name={speakerNames[label] ?? ""} />
        ))}
      </ul>
    </Card>
  );
}
