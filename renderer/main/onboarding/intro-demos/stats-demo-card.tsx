/*
 * Shows a day's figures counting up from zero and then resting at their final values. The phase
 * decides whether counting is on, and useCountedShare turns that into one share between 0 and 1,
 * which scales the figures and the goal bar so they rise together. The goal's percentage text
 * isn't scaled.
 */
import { useEffect, useState } from "react";
import { useDemoPhase } from "../../demos/use-demo-phase.ts";
import { DemoCard } from "./demo-card.tsx";

const COUNTING_MS = 1800;
/**
 * The first phase lasts exactly as long as the count; the second fills up the 9500 ms with 7700 of
 * rest.
 */
const DURATIONS_MS = [COUNTING_MS, 9500 - COUNTING_MS];
const GOAL_PERCENT = 62;
const FIGURES = [
  { label: "Words dictated", value: 1240, suffix: "" },
  { label: "Time saved", value: 38, suffix: " min" },
  { label: "Fillers removed", value: 67, suffix: "" },
];

/** Rises from 0 to 1, fast at first, while it counts. */
function useCountedShare(isCounting: boolean): number {
  const [share, setShare] = useState(0);
  useEffect(() => {
    if (!isCounting) return;
    const startedAtMs = performance.now();
    let frame = requestAnimationFrame(function count(nowMs) {
      // A frame's timestamp can lie slightly before startedAtMs, so the lower clamp keeps the
      // share from starting below 0.
      const passed = Math.min(1, Math.max(0, nowMs - startedAtMs) / COUNTING_MS);
      // Halfway, at 900 ms, passed is 0.5 and the share 0.875, so 1240 words show as 1085.
      setShare(1 - (1 - passed) ** 3);
      frame = requestAnimationFrame(count);
    });
    // frame is reassigned on each frame, so this cancels the latest request and not just the
    // first.
    return () => cancelAnimationFrame(frame);
  }, [isCounting]);
  // At rest the share is 1 whatever the state holds, so a count cut off before its last frame
  // still ends on the full values.
  return isCounting ? share : 1;
}

export function StatsDemoCard() {
  const [phase] = useDemoPhase(DURATIONS_MS);
  const share = useCountedShare(phase === 0);
  return (
    <DemoCard title="Today">
      <dl className="grid gap-2">
        {FIGURES.map(({ label, value, suffix }) => (
          <div key={label} className="flex justify-between gap-2">
            <dt className="text-muted-foreground">{label}</dt>
            <dd className="font-medium tabular-nums">
              {Math.round(value * share).toLocaleString()}
              {suffix}
            </dd>
          </div>
        ))}
        <div className="mt-1 flex justify-between gap-2">
          <dt className="text-muted-foreground">Daily output goal</dt>
          <dd className="font-medium tabular-nums">{GOAL_PERCENT}%</dd>
        </div>
      </dl>
      <div aria-hidden className="h-1.5 overflow-hidden rounded-full bg-secondary">
        <div
          className="h-full rounded-full bg-primary"
          style={{ width: `${GOAL_PERCENT * share}%` }}
        />
      </div>
    </DemoCard>
  );
}
