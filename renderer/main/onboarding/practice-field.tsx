import { type ReactNode, useEffect, useRef, useState } from "react";
import { classNames } from "../../ui/class-names.ts";
import { Textarea } from "../../ui/textarea.tsx";
import { PulsingDot } from "../dictation/pulsing-dot.tsx";

/** What may take the focus from a practice field: the ways on, back and out. */
export const ALLOW_BLUR = { "data-onboarding-allow-blur": "true" };

/** What to do is read out with the field: the focus goes there at once, past the steps. */
export const PRACTICE_STEPS_ID = "practice-steps";

const FOCUS_DELAY_MS = 30;

/** What two texts have in common when only their spaces, capitals or periods differ. */
const lettersOf = (text: string) => text.toLowerCase().replaceAll(/[^\p{L}\p{N}]/gu, "");

interface PracticeFieldProps {
  label: string;
  value: string;
  onChange: (value: string) => void;
  /** Says that the field waits to be spoken into. */
  isWaiting: boolean;
  /** Here is where one looks; the pill is in a far corner. */
  isListening: boolean;
  trailing?: ReactNode;
}

/** Keeps the focus, or the spoken words would be pasted somewhere else. */
export function PracticeField({
  label,
  value,
  onChange,
  isWaiting,
  isListening,
  trailing,
}: PracticeFieldProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const [isFocused, setFocused] = useState(false);

  useEffect(() => {
    const timer = setTimeout(() => {
      field.current?.focus();
      field.current?.setSelectionRange(field.current.value.length, field.current.value.length);
    }, FOCUS_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);

  return (
    <div
      className={classNames(
        "relative flex items-end gap-2 rounded-lg border bg-background p-1 transition-shadow",
        isFocused && isWaiting && "ring-2 ring-primary",
      )}
    >
      <Textarea
        ref={field}
        aria-label={label}
        aria-describedby={PRACTICE_STEPS_ID}
        placeholder={isListening ? "" : "Your words will appear here…"}
        className="field-sizing-content max-h-48 min-h-24 resize-none border-0 bg-transparent focus-visible:ring-0"
        value={value}
        onChange={({ target }) => onChange(target.value)}
        // The result may be shown before it is pasted, and would then stand there twice.
        onPaste={(event) => {
          const pasted = event.clipboardData.getData("text");
          if (lettersOf(pasted) === lettersOf(value)) event.preventDefault();
        }}
        onFocus={() => setFocused(true)}
        onBlur={({ relatedTarget }) => {
          setFocused(false);
          if (relatedTarget?.closest("[data-onboarding-allow-blur=true]")) return;
          setTimeout(() => field.current?.focus());
        }}
      />
      {isListening && (
        <p
          role="status"
          className="pointer-events-none absolute bottom-3 left-4 flex items-center gap-2 font-medium text-sm"
        >
          <PulsingDot isPulsing className="bg-destructive" />
          Listening…
        </p>
      )}
      {trailing}
    </div>
  );
}
