import "./demos.css";

const HEIGHTS_PX = [5, 10, 7, 13, 8, 11, 6, 14, 9, 7, 12, 8];
const DELAY_STEP_S = 0.06;

interface DemoWaveformBarsProps {
  active: boolean;
  count?: number;
}

/** Something that goes on, or silence. */
export function DemoWaveformBars({ active, count = HEIGHTS_PX.length }: DemoWaveformBarsProps) {
  return (
    <span aria-hidden className="flex h-3.5 items-center gap-0.5">
      {HEIGHTS_PX.slice(0, count).map((height, index) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: the bars never change their order
          key={index}
          className={active ? "demo-bar opacity-85" : "demo-bar opacity-20"}
          style={{
            height: active ? height : 3,
            animationName: active ? "demo-speak" : "none",
            animationDuration: `${0.7 + 0.2 * (index % 3)}s`,
            animationDelay: `${DELAY_STEP_S * index}s`,
          }}
        />
      ))}
    </span>
  );
}
