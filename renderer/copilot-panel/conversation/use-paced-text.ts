import { useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";

/** So many times as long as the last drawing took, the page is left to everything else. */
const REST_SHARE = 3;

/**
 * What to draw of a text that streams in. A long list takes some 40 ms to read and to draw, and is
 * drawn anew as a whole: with every piece, its user's clicks would wait behind it.
 */
export function usePacedText(text: string): string {
  const [drawn, setDrawn] = useState(text);
  const latest = useRef(text);
  const restMs = useRef(0);
  useEffect(() => {
    latest.current = text;
  }, [text]);
  const isBehind = drawn !== text;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each drawing is followed by the next
  useEffect(() => {
    if (!isBehind) return;
    const timer = setTimeout(() => {
      const startedAtMs = performance.now();
      flushSync(() => setDrawn(latest.current));
      restMs.current = REST_SHARE * (performance.now() - startedAtMs);
    }, restMs.current);
    return () => clearTimeout(timer);
  }, [isBehind, drawn]);
  return drawn;
}
