import { useEffect, useRef } from "react";
import { LogoFrame, type LogoMarkProps } from "./static-logo-mark.tsx";

const SPEED_PER_MS = 0.01;
const BOTTOM = 61;

// The start-up placeholder in main.html draws the same bars from the same clock, so that the mark
// goes on moving without a jump when the page's own view takes over.
const BARS = [
  { x: 7, top: 27, amplitude: 5, phase: 0.2, highest: 24, lowest: 36 },
  { x: 27, top: 42, amplitude: 10, phase: 1.8, highest: 7, lowest: 54 },
  { x: 47, top: 16, amplitude: 5, phase: 3.4, highest: 11, lowest: 21 },
] as const;

function drawBars(timeMs: number): string {
  return BARS.map(({ x, top, amplitude, phase, highest, lowest }) => {
    const y = top + Math.sin(timeMs * SPEED_PER_MS + phase) * amplitude;
    return `M${x} ${Math.min(lowest, Math.max(highest, y))}V${BOTTOM}`;
  }).join("");
}

const BARS_AT_REST = BARS.map(({ x, top }) => `M${x} ${top}V${BOTTOM}`).join("");

/** The product mark, moving while the user waits for the application. */
export function LogoMark(settings: LogoMarkProps) {
  const bars = useRef<SVGPathElement>(null);

  useEffect(() => {
    if (matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    let frame = requestAnimationFrame(function animate(timeMs) {
      bars.current?.setAttribute("d", drawBars(timeMs));
      frame = requestAnimationFrame(animate);
    });
    return () => cancelAnimationFrame(frame);
  }, []);

  return (
    <LogoFrame width={142} height={68} {...settings}>
      <path ref={bars} d={BARS_AT_REST} />
    </LogoFrame>
  );
}
