import { type Dispatch, useEffect, useState } from "react";
import { usePageVisible } from "../state/use-page-visible.ts";

export interface DemoProps {
  /** Otherwise it plays once and stays on its last picture. */
  shouldLoop?: boolean;
}

/** Read when a demonstration begins; what the styles move stops by itself. */
export const isMotionUnwanted = (): boolean =>
  matchMedia("(prefers-reduced-motion: reduce)").matches;

/**
 * Leads a demonstration through its phases, each as long as the table says. It waits while nobody
 * sees the window. Whoever wants no motion gets the last phase at once: it shows the result.
 */
export function useDemoPhase(
  durationsMs: readonly number[],
  shouldLoop = true,
): [phase: number, show: Dispatch<number>] {
  const lastPhase = durationsMs.length - 1;
  const [isStill] = useState(isMotionUnwanted);
  const [phase, show] = useState(isStill ? lastPhase : 0);
  const isVisible = usePageVisible();
  const isOver = phase === lastPhase && (isStill || !shouldLoop);

  useEffect(() => {
    if (!isVisible || isOver) return;
    const next = phase === lastPhase ? 0 : phase + 1;
    const timer = setTimeout(() => show(next), durationsMs[phase]);
    return () => clearTimeout(timer);
  }, [durationsMs, phase, lastPhase, isVisible, isOver]);

  return [phase, show];
}
