import { X } from "lucide-react";
import { type ClipboardEvent, type KeyboardEvent, useRef, useState } from "react";
import { classNames } from "../../ui/class-names.ts";
import { FOCUS_RING } from "../../ui/focus-ring.ts";
import { UNCORRECTED_TEXT } from "../../ui/input.tsx";
import { HintText } from "./texts.tsx";

interface TagInputProps {
  id: string;
  /** The words, separated by commas. */
  value: string;
  onChange: (value: string) => void;
  affordanceText?: string;
  helperText?: string;
}

export const splitWords = (value: string): string[] =>
  value
    .split(/[\r\n,]/)
    .map((word) => word.trim())
    .filter(Boolean);

/** A list of words as chips, with room to type the next one. */
export function TagInput({
  id,
  value,
  onChange,
  affordanceText = "+ Add word",
  helperText,
}: TagInputProps) {
  const [typed, setTyped] = useState("");
  const input = useRef<HTMLInputElement>(null);
  const words = splitWords(value);
  const change = (next: string[]) => onChange(next.join(", "));
  /** Answers whether any of them is new. */
  const add = (text: string): boolean => {
    const known = new Set(words.map((word) => word.toLowerCase()));
    const added = splitWords(text).filter((word) => {
      const isNew = !known.has(word.toLowerCase());
      known.add(word.toLowerCase());
      return isNew;
    });
    if (added.length > 0) change([...words, ...added]);
    return added.length > 0;
  };
  const addAndEmpty = (text: string) => {
    add(text);
    setTyped("");
  };

  const onKeyDown = (event: KeyboardEvent) => {
    // An Enter that ends a composition chooses characters; the word is not finished with it.
    if (event.nativeEvent.isComposing) return;
    // A key that is still held from erasing what was typed takes no words along.
    if (event.key === "Backspace" && !typed && !event.repeat && words.length > 0) {
      change(words.slice(0, -1));
    }
    if (event.key !== "Enter" && event.key !== ",") return;
    event.preventDefault();
    // A word that is there already stays: it would seem to be added, or to be lost.
    if (add(typed)) setTyped("");
  };

  /** A field of one line would join the lines of a column. */
  const onPaste = (event: ClipboardEvent) => {
    const text = event.clipboardData.getData("text");
    if (!/[\r\n]/.test(text.trim())) return;
    event.preventDefault();
    addAndEmpty(`${typed}\n${text}`);
  };

  return (
    <div className="grid gap-1.5">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only widens the field that it holds */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard reaches the field itself */}
      <div
        className="flex min-h-9 cursor-text flex-wrap items-center gap-1.5 rounded-md border border-input bg-card p-1.5 text-sm focus-within:border-ring focus-within:ring-1 focus-within:ring-ring"
        onClick={(event) => {
          if (event.target !== input.current) requestAnimationFrame(() => input.current?.focus());
        }}
      >
        {words.map((word, index) => (
          <span
            // biome-ignore lint/suspicious/noArrayIndexKey: a word can stand there twice
            key={index}
            className="inline-flex h-6 max-w-[220px] items-center gap-0.5 rounded bg-secondary pr-0.5 pl-2 text-secondary-foreground"
          >
            <span className="truncate">{word}</span>
            <button
              type="button"
              aria-label={`Remove ${word}`}
              title={`Remove ${word}`}
              className={classNames(
                "grid size-5 shrink-0 place-content-center rounded text-muted-foreground hover:text-foreground",
                FOCUS_RING,
              )}
              onClick={(event) => {
                event.stopPropagation();
                change(words.toSpliced(index, 1));
                input.current?.focus();
              }}
            >
              <X className="size-3" />
            </button>
          </span>
        ))}
        <input
          {...UNCORRECTED_TEXT}
          ref={input}
          id={id}
          value={typed}
          placeholder={affordanceText}
          className="h-6 min-w-24 flex-1 bg-transparent px-1.5 outline-none placeholder:text-muted-foreground"
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
          // Also without Enter, unless the user only looks something up in another program.
          onBlur={({ target }) => target !== document.activeElement && addAndEmpty(typed)}
        />
      </div>
      {helperText && <HintText>{helperText}</HintText>}
    </div>
  );
}
