const TICK_MS = 64;
const MAX_HEIGHT = 16;
const REST_HEIGHTS = [4, 7, 5, 10, 13, 7, 11, 15, 9, 6, 12, 8, 5, 9, 4] as const;
export const WAVE_BAR_COUNT = REST_HEIGHTS.length;

export interface WaveBar {
  height: number;
  opacity: number;
}

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));

export function getRestingBars(): WaveBar[] {
  return REST_HEIGHTS.map((height) => ({
    height,
    opacity: clamp(0.5 + (0.34 * height) / MAX_HEIGHT, 0.42, 0.9),
  }));
}

/** The newest level stands at the left; a small bump travels along the bars even in silence. */
export function getWaveBars(newestLevelsFirst: readonly number[], cursor: number): WaveBar[] {
  return REST_HEIGHTS.map((restHeight, index) => {
    const level = newestLevelsFirst[index] ?? 0;
    const floor = Math.max(3, 0.42 * restHeight);
    const gain = 0.54 + (0.34 * restHeight) / MAX_HEIGHT;
    const bump = index === cursor ? 1.4 : 0;
    const height = clamp(floor + bump + level ** 0.78 * (MAX_HEIGHT - floor) * gain, 3, MAX_HEIGHT);
    const opacity = clamp(0.5 + (0.34 * height) / MAX_HEIGHT + 0.08 * level, 0.46, 0.94);
    return { height, opacity };
  });
}

/** Writes straight to the bars' styles: no tick draws the page. */
export function createWaveformAnimator() {
  let bars: readonly HTMLElement[] = [];
  let level = 0;
  let levels: number[] = [];
  let cursor = 0;
  let timer: ReturnType<typeof setInterval> | null = null;

  function draw(waveBars: readonly WaveBar[]): void {
    for (const [index, { height, opacity }] of waveBars.entries()) {
      const style = bars[index]?.style;
      style?.setProperty("--wave-scale", (height / MAX_HEIGHT).toFixed(3));
      style?.setProperty("opacity", opacity.toFixed(3));
    }
  }

  function tick(): void {
    levels = [level, ...levels].slice(0, WAVE_BAR_COUNT);
    cursor = (cursor + 1) % WAVE_BAR_COUNT;
    draw(getWaveBars(levels, cursor));
  }

  function stop(): void {
    if (timer !== null) clearInterval(timer);
    timer = null;
    levels = [];
    cursor = 0;
    draw(getRestingBars());
  }

  return {
    setBars(elements: readonly HTMLElement[]): void {
      bars = elements;
      if (timer === null) draw(getRestingBars());
    },
    setLevel(value: unknown): void {
      level = typeof value === "number" && Number.isFinite(value) ? clamp(value, 0, 1) : 0;
    },
    start(): void {
      if (timer !== null) return;
      tick();
      timer = setInterval(tick, TICK_MS);
    },
    stop,
  };
}
