import { clsx } from "clsx";
import { ArrowUp, LoaderCircle, Mic, Square } from "lucide-react";
import type { ComponentProps, KeyboardEvent, RefObject } from "react";
import { UNCORRECTED_TEXT } from "../../ui/input.tsx";
import { pressToggle } from "../../ui/press-toggle.ts";
import { IconButton } from "../icon-button.tsx";
import {
  type MicrophoneState,
  startPanelDictation,
  stopPanelDictation,
  useMicrophoneState,
} from "./panel-dictation.ts";

function PromptInput({ onSubmit, className, ...settings }: ComponentProps<"form">) {
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit?.(event);
      }}
      className={clsx(
        "flex items-end gap-1 rounded-xl border border-input bg-card p-1 pl-3 transition-colors focus-within:border-ring",
        className,
      )}
      {...settings}
    />
  );
}

/** One height whatever is written: a longer question scrolls inside. */
function PromptInputTextarea({ rows, ...settings }: ComponentProps<"textarea">) {
  return (
    <textarea
      {...UNCORRECTED_TEXT}
      rows={rows}
      className={clsx(
        "min-w-0 flex-1 resize-none bg-transparent text-sm leading-5 outline-none placeholder:text-muted-foreground",
        rows === 1 ? "h-9 py-2" : "h-13 py-1.5",
      )}
      {...settings}
    />
  );
}

const MICROPHONE = {
  idle: { name: "Start dictation", Icon: Mic, look: "" },
  recording: {
    name: "Stop recording",
    Icon: Square,
    look: "text-destructive [&_svg]:fill-current",
  },
  processing: { name: "Processing", Icon: LoaderCircle, look: "[&_svg]:motion-safe:animate-spin" },
} satisfies Record<MicrophoneState, object>;

interface MicrophoneButtonProps {
  microphone: MicrophoneState;
  tabIndex: number | undefined;
}

function MicrophoneButton({ microphone, tabIndex }: MicrophoneButtonProps) {
  const { name, Icon, look } = MICROPHONE[microphone];
  return (
    <IconButton
      name={name}
      tabIndex={tabIndex}
      disabled={microphone === "processing"}
      onClick={() =>
        pressToggle(microphone === "recording" ? stopPanelDictation : startPanelDictation)
      }
      className={clsx("size-8", look)}
    >
      <Icon />
    </IconButton>
  );
}

interface CopilotComposerProps {
  inputRef: RefObject<HTMLTextAreaElement | null>;
  label: string;
  value: string;
  placeholder: string;
  /** Typing goes on, sending doesn't. */
  submitDisabled: boolean;
  rows?: 1 | 2;
  tabPositions?: { input: number; microphone: number; send: number };
  onFocus?: () => void;
  onChange: (text: string) => void;
  onSubmit: () => void;
}

export function CopilotComposer({
  inputRef,
  label,
  value,
  placeholder,
  submitDisabled,
  rows = 2,
  tabPositions,
  onFocus,
  onChange,
  onSubmit,
}: CopilotComposerProps) {
  const microphone = useMicrophoneState((state) => state.microphone);
  const hasWords = value.trim() !== "";
  const isBlocked = submitDisabled || microphone !== "idle";
  const submit = () => {
    if (!isBlocked) onSubmit();
  };
  const sendByEnter = (event: KeyboardEvent) => {
    // Enter also confirms a word that an input method is composing.
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    submit();
  };
  return (
    <PromptInput onSubmit={submit}>
      <PromptInputTextarea
        ref={inputRef}
        aria-label={label}
        rows={rows}
        value={value}
        placeholder={placeholder}
        tabIndex={tabPositions?.input}
        onFocus={onFocus}
        // It may have the focus already, given by the panel itself.
        onClick={onFocus}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={sendByEnter}
      />
      <div className="flex items-center gap-1 py-0.5">
        <MicrophoneButton microphone={microphone} tabIndex={tabPositions?.microphone} />
        <IconButton
          type="submit"
          variant={hasWords ? "default" : "secondary"}
          name="Send message"
          disabled={isBlocked}
          tabIndex={tabPositions?.send}
          className={clsx("size-8 rounded-lg", hasWords && "text-primary-foreground")}
        >
          <ArrowUp />
        </IconButton>
      </div>
    </PromptInput>
  );
}
