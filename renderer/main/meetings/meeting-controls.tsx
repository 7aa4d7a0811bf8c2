import { Check, Copy } from "lucide-react";
import { formatUserFacingErrorText } from "../../../src/shared/errors/user-facing-error.ts";
import { Badge } from "../../ui/badge.tsx";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { InlineStatusAlert } from "../../ui/inline-status-alert.tsx";
import { Label } from "../../ui/label.tsx";
import { pressToggle } from "../../ui/press-toggle.ts";
import { RadioGroup, RadioGroupItem } from "../../ui/radio-group.tsx";
import { Separator } from "../../ui/separator.tsx";
import { Switch } from "../../ui/switch.tsx";
import { SettingsCheckboxRow } from "../layout/settings-checkbox-row.tsx";
import { RowDescription } from "../layout/texts.tsx";
import { useMeetingUiStore } from "../state/meeting-ui-store.ts";
import { askEngine } from "./ask-engine.ts";

const AUDIO_OPTIONS = [
  {
    value: "both",
    title: "Headphones",
    description: "Captures your microphone and computer audio separately.",
  },
  {
    value: "microphone",
    title: "Speakers or room",
    description: "One microphone picks up everyone, including audio from your speakers.",
  },
];

function Clock() {
  const { timerText, statusText, statusState } = useMeetingUiStore(({ snapshot }) => snapshot);
  return (
    <header className="flex items-center justify-between gap-3">
      <span id="meeting-timer" className="font-semibold text-4xl tabular-nums tracking-tight">
        {timerText}
      </span>
      <Badge
        id="meeting-status"
        role="status"
        data-state={statusState}
        variant={statusState === "recording" ? "destructive" : "secondary"}
      >
        {statusText}
      </Badge>
    </header>
  );
}

function AudioChoice() {
  const { captureMode, captureModeDisabled } = useMeetingUiStore(({ snapshot }) => snapshot);
  return (
    <div className="grid gap-2">
      <Label asChild>
        <span>Meeting audio</span>
      </Label>
      <RadioGroup
        aria-label="Meeting audio"
        className="-mx-3 -mb-3 gap-1"
        value={captureMode}
        disabled={captureModeDisabled}
        onValueChange={(value) => askEngine("setMeetingCaptureMode", value)}
      >
        {AUDIO_OPTIONS.map(({ value, title, description }) => {
          const id = `meeting-capture-${value}`;
          return (
            <SettingsCheckboxRow
              key={value}
              htmlFor={id}
              title={title}
              description={description}
              control={<RadioGroupItem id={id} value={value} />}
            />
          );
        })}
      </RadioGroup>
    </div>
  );
}

function SpeakerSwitch() {
  const { identifySpeakers, identifySpeakersDisabled } = useMeetingUiStore(
    ({ snapshot }) => snapshot,
  );
  return (
    <div className="flex items-start justify-between gap-4">
      <div className="grid gap-1">
        <Label htmlFor="meeting-identify-speakers" className="text-base">
          Identify speakers
        </Label>
        <RowDescription id="meeting-identify-speakers-description">
          Labels each person separately so you can name them below. Uses more CPU.
        </RowDescription>
      </div>
      <Switch
        id="meeting-identify-speakers"
        aria-describedby="meeting-identify-speakers-description"
        checked={identifySpeakers}
        disabled={identifySpeakersDisabled}
        onCheckedChange={(checked) => askEngine("setMeetingIdentifySpeakers", checked)}
      />
    </div>
  );
}

function CopyTranscriptButton() {
  const { copyVisible, copyButtonLabel } = useMeetingUiStore(({ snapshot }) => snapshot);
  if (!copyVisible) return null;
  const isCopied = copyButtonLabel.toLowerCase().includes("copied");
  const Icon = isCopied ? Check : Copy;
  return (
    <Button
      id="meeting-copy"
      variant={isCopied ? "secondary" : "outline"}
      onClick={() => askEngine("copyMeetingTranscript")}
    >
      <Icon key={copyButtonLabel} className="fade-in-0 zoom-in-75 size-4 animate-in duration-150" />
      {copyButtonLabel}
    </Button>
  );
}

/** The clock and the one button that matters. */
export function MeetingControls() {
  const { toggleLabel, toggleDisabled, toggleIsRecording, errorMessage } = useMeetingUiStore(
    ({ snapshot }) => snapshot,
  );
  return (
    <Card className="grid gap-5 p-5">
      <Clock />
      <div className="grid gap-2">
        <Button
          id="meeting-toggle"
          size="lg"
          variant={toggleIsRecording ? "destructive" : "default"}
          outOfUse={toggleDisabled}
          onClick={() => pressToggle(() => askEngine("toggleMeeting"))}
        >
          {toggleLabel}
        </Button>
        <CopyTranscriptButton />
        <InlineStatusAlert
          isError
          message={errorMessage && formatUserFacingErrorText(errorMessage, "Meetings")}
        />
      </div>
    </Card>
  );
}

/** What a meeting keeps from its start to its end. */
export function MeetingSetup() {
  return (
    <Card className="grid gap-5 p-5">
      <AudioChoice />
      <Separator />
      <SpeakerSwitch />
    </Card>
  );
}
