import "./demos.css";
import { useEffect, useState } from "react";
import { usePageVisible } from "../state/use-page-visible.ts";
import { isMotionUnwanted } from "./use-demo-phase.ts";

function useTypewriterCount(sentence: string, intervalMs: number): number {
  const [count, setCount] = useState(() => (isMotionUnwanted() ? sentence.length : 0));
  const isVisible = usePageVisible();
  const isTyping = isVisible && count < sentence.length;

  useEffect(() => {
    if (!isTyping) return;
    const timer = setInterval(() => setCount((typed) => typed + 1), intervalMs);
    return () => clearInterval(timer);
  }, [isTyping, intervalMs]);

  return count;
}

interface TypedTextProps {
  /** Another sentence needs another key, so that it begins anew. */
  children: string;
  intervalMs: number;
}

/** Writes itself letter by letter, in the room that the whole sentence will need. */
export function TypedText({ children: sentence, intervalMs }: TypedTextProps) {
  const count = useTypewriterCount(sentence, intervalMs);
  return (
    <>
      {sentence.slice(0, count)}
      {count < sentence.length && <span aria-hidden className="demo-caret" />}
      <span className="invisible">{sentence.slice(count)}</span>
    </>
  );
}
