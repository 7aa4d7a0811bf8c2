/*
 * Shows the finished milestones of one request as labelled bars. Patches of the engine's state
 * feed a local snapshot, and the block is drawn only while that snapshot belongs to the given
 * request and has a milestone that is `done`.
 */
import { useEffect, useState } from "react";
import type { TracePanelSnapshot } from "../../../src/shared/history/trace-timeline.ts";
import { subscribeEngineState } from "../state/engine-client.ts";
import { DetailBlock } from "./history-detail-card.tsx";

/** Where the time went until the text was there. The engine remembers it of its newest request. */
export function RequestTiming({ requestId }: { requestId: string }) {
  const [trace, setTrace] = useState<TracePanelSnapshot | null>(null);
  useEffect(
    () =>
      subscribeEngineState((patch) => {
        // The reset comes first, so a patch that carries both a reset and a trace ends with the
        // new trace, not with none.
        if (patch.reset) setTrace(null);
        if (patch.trace) setTrace(patch.trace);
      }),
    [],
  );
  const lanes = trace?.milestones.filter(({ state }) => state === "done") ?? [];
  if (trace?.requestId !== requestId || lanes.length === 0) return null;
  // The offset is capped at 99, so a milestone that starts at 100% still shows a sliver at the
  // track's right end, where overflow is cut off.
  return (
    <DetailBlock title="Timing" full>
      <dl className="mt-1 grid max-w-lg grid-cols-[auto_minmax(0,1fr)_auto] items-center gap-x-4 gap-y-1 text-muted-foreground text-xs">
        {lanes.map(({ key, label, offsetPct, widthPct, durationText }) => (
          <div key={key} className="contents">
            <dt>{label}</dt>
            <dd aria-hidden className="relative h-1 overflow-hidden rounded-full bg-muted">
              <span
                className="absolute inset-y-0 min-w-0.5 rounded-full bg-muted-foreground"
                style={{ left: `${Math.min(offsetPct, 99)}%`, width: `${widthPct}%` }}
              />
            </dd>
            <dd className="text-right tabular-nums">{durationText}</dd>
          </div>
        ))}
      </dl>
    </DetailBlock>
  );
}
