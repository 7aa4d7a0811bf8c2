import { clsx } from "clsx";
import { useEffect, useRef } from "react";
import { isMotionUnwanted } from "../demos/use-demo-phase.ts";
import { usePageVisible } from "../state/use-page-visible.ts";

const STEP_MS = 250;
const OPACITIES = ["1", "0.85", "0.65", "0.5", "0.4", "0.5", "0.65", "0.85"];

/**
 * Pulses by a timer: while any animation of the styles runs, one in steps too, the window is drawn
 * 60 times a second, and somebody may dictate for an hour.
 */
export function PulsingDot({ isPulsing, className }: { isPulsing: boolean; className: string }) {
  const dot = useRef<HTMLSpanElement>(null);
  const isMoving = usePageVisible() && isPulsing;

  useEffect(() => {
    const style = dot.current?.style;
    if (!style || !isMoving || isMotionUnwanted()) return;
    let step = 0;
    const timer = setInterval(() => {
      step = (step + 1) % OPACITIES.length;
      style.opacity = OPACITIES[step] ?? "";
    }, STEP_MS);
    return () => {
      clearInterval(timer);
      style.opacity = "";
    };
  }, [isMoving]);

  return (
    <span ref={dot} className={clsx("size-2 rounded-full will-change-[opacity]", className)} />
  );
}
