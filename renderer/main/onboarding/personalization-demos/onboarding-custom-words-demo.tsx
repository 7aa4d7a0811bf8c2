/*
 * Shows a list of words the user can add to, above a running example of misheard words being put
 * right. AddWord trims what was typed and hands it up; the parent drops blanks and duplicates
 * before it appends. Added words live in this component's state and are gone when it unmounts. The
 * example runs on its own phases and takes no notice of the list.
 */
import { Plus } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { Badge } from "../../../ui/badge.tsx";
import { Button } from "../../../ui/button.tsx";
import { classNames } from "../../../ui/class-names.ts";
import { Input } from "../../../ui/input.tsx";
import { useDemoPhase } from "../../demos/use-demo-phase.ts";
import { HintText } from "../../layout/texts.tsx";

/**
 * U+2011 is a hyphen that allows no line break, so the word stays in one piece.
 */
const WORDS = ["Tovrin", "Sarah", "Co\u2011pilot"];
const CORRECTIONS = [
  { heard: "tow ring", corrected: "Tovrin" },
  { heard: "sara", corrected: "Sarah" },
  { heard: "co pilot", corrected: "Co\u2011pilot" },
];
/**
 * Two phases for each correction: 900 ms with the heard text alone, then 1700 ms with the
 * correction beside it.
 */
const DURATIONS_MS = CORRECTIONS.flatMap(() => [900, 1700]);

function AddWord({ onAdd }: { onAdd: (word: string) => void }) {
  const [isOpen, setOpen] = useState(false);
  // Tells the first showing from a return to the button: the button takes the focus after the
  // field has closed, but not when the demo first appears.
  const [hasClosed, setClosed] = useState(false);
  const [word, setWord] = useState("");

  // Runs on Enter, on Escape and when a blank field loses the focus. A field with text in it stays
  // open on blur, so nothing typed is lost by clicking elsewhere.
  const close = () => {
    setWord("");
    setOpen(false);
    setClosed(true);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const isEnter = event.key === "Enter";
    // An Enter may only end the composition of a word.
    if (event.nativeEvent.isComposing || !(isEnter || event.key === "Escape")) return;
    // The button that takes the field's place would get the rest of this key press.
    event.preventDefault();
    // Escape skips this and discards the text. Enter on a blank field passes an empty string,
    // which the parent ignores.
    if (isEnter) onAdd(word.trim());
    close();
  };

  if (isOpen) {
    return (
      <Input
        autoFocus
        aria-label="Word to add"
        placeholder="type a word, Enter to add"
        className="h-8 w-48 text-xs"
        value={word}
        onChange={({ target }) => setWord(target.value)}
        onKeyDown={onKeyDown}
        onBlur={() => !word.trim() && close()}
      />
    );
  }
  return (
    <Button variant="ghost" size="sm" autoFocus={hasClosed} onClick={() => setOpen(true)}>
      <Plus className="size-3.5" />
      Add word
    </Button>
  );
}

export function OnboardingCustomWordsDemo() {
  // Words serve as React keys, so they must be distinct. The check on adding compares exact text:
  // "Tovrin" is refused, "tovrin" is taken as a new word.
  const [words, setWords] = useState(WORDS);
  const [phase] = useDemoPhase(DURATIONS_MS);
  // Phase 3 gives floor(3 / 2) = 1, the entry for Sarah, and 3 % 2 = 1, corrected.
  const correction = CORRECTIONS[Math.floor(phase / 2)];
  const isCorrected = phase % 2 === 1;
  return (
    <div className="grid gap-6 text-sm">
      <div className="grid gap-2">
        <HintText>Words saved</HintText>
        <div className="flex flex-wrap items-center gap-2">
          {words.map((word) => (
            <Badge key={word} variant="secondary">
              {word}
            </Badge>
          ))}
          <AddWord onAdd={(word) => word && !words.includes(word) && setWords([...words, word])} />
        </div>
      </div>
      <div className="grid gap-2">
        <HintText>See it in action</HintText>
        <dl className="grid grid-cols-2 gap-1">
          <dt className="text-muted-foreground text-xs">heard</dt>
          <dt className="text-muted-foreground text-xs">corrected to</dt>
          <dd
            className={classNames(
              "line-through decoration-transparent transition-colors duration-200",
              isCorrected && "text-muted-foreground decoration-current",
            )}
          >
            {correction?.heard}
          </dd>
          <dd className={isCorrected ? "fade-in-0 animate-in font-medium" : "invisible"}>
            {correction?.corrected}
          </dd>
        </dl>
      </div>
    </div>
  );
}
