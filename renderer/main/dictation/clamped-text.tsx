import { useLayoutEffect, useRef, useState } from "react";
import { classNames } from "../../ui/class-names.ts";

const MAX_LINES = 4;
const FALLBACK_LINE_HEIGHT_PX = 24;
/** Heights are rounded: a text may be a little taller than its lines. */
const TOLERANCE_PX = { whole: 2, cut: 1 };
/** Never fits, however small the letters; a long dictation holds ten times as much. */
const HOPELESS_LENGTH = 4000;
const MORE = "... View more";
/** No longer than anybody's words: Japanese goes on without a space, and is cut too. */
const WORD = /\S{1,24}/gu;

/** The words that fit before "View more", or null when the whole text fits. Writes into `probe`. */
function fitText(text: string, probe: HTMLElement): string | null {
  const lineHeight = Number.parseFloat(getComputedStyle(probe).lineHeight);
  const limit = MAX_LINES * (lineHeight || FALLBACK_LINE_HEIGHT_PX);
  const heightOf = (candidate: string) => {
    probe.textContent = candidate;
    return probe.scrollHeight;
  };
  if (text.length <= HOPELESS_LENGTH && heightOf(text) <= limit + TOLERANCE_PX.whole) return null;
  // Cut after a word, with the line breaks before it: an answer's list stays one.
  const wordEnds = [...text.slice(0, HOPELESS_LENGTH).matchAll(WORD)].map(
    ({ 0: word, index }) => index + word.length,
  );
  const firstWords = (count: number) => text.slice(0, wordEnds[count - 1]);
  let [fitting, tooMany] = [1, wordEnds.length + 1];
  while (tooMany - fitting > 1) {
    const count = Math.floor((fitting + tooMany) / 2);
    if (heightOf(firstWords(count) + MORE) <= limit + TOLERANCE_PX.cut) fitting = count;
    else tooMany = count;
  }
  return firstWords(fitting);
}

interface ClampedTextProps {
  text: string;
  isExpanded: boolean;
  onToggleExpanded: () => void;
  className?: string;
}

/** Four lines of a text, and the rest on request. */
export function ClampedText({ text, isExpanded, onToggleExpanded, className }: ClampedTextProps) {
  const frame = useRef<HTMLDivElement>(null);
  const probe = useRef<HTMLParagraphElement>(null);
  const [cutText, setCutText] = useState<string | null>(null);

  useLayoutEffect(() => {
    let width = 0;
    const measure = () => {
      // Hidden with its tab, it has no width, and keeps what it showed.
      if (!frame.current?.offsetWidth || frame.current.offsetWidth === width) return;
      width = frame.current.offsetWidth;
      if (!probe.current) return;
      setCutText(fitText(text, probe.current));
      probe.current.textContent = "";
    };
    measure();
    const observer = new ResizeObserver(measure);
    if (frame.current) observer.observe(frame.current);
    return () => observer.disconnect();
  }, [text]);

  const look = "whitespace-pre-wrap leading-relaxed [overflow-wrap:anywhere]";
  const isCut = cutText !== null && !isExpanded;
  return (
    <div ref={frame} className={classNames("relative", className)}>
      <p className={look}>
        {isCut ? `${cutText}... ` : text}
        {cutText !== null && (
          <button
            type="button"
            aria-expanded={isExpanded}
            onClick={onToggleExpanded}
            className={classNames(
              "rounded-sm font-medium text-primary hover:underline focus-visible:outline-2 focus-visible:outline-ring",
              isExpanded && "ml-2",
            )}
          >
            {isExpanded ? "View less" : "View more"}
          </button>
        )}
      </p>
      <p
        ref={probe}
        aria-hidden
        className={classNames(look, "invisible absolute inset-x-0 top-0")}
      />
    </div>
  );
}
