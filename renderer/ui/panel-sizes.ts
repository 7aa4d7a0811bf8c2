/** All sizes are percent of the group's length. */
export interface PanelLimits {
  defaultSize?: number | undefined;
  minSize?: number | undefined;
  maxSize?: number | undefined;
}

const DEFAULT_MIN_SIZE = 20;
const DEFAULT_MAX_SIZE = 80;

const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));

/** Panels without a default share what the others leave. */
export function computeInitialSizes(panels: readonly PanelLimits[]): number[] {
  const defaults = panels.map(({ defaultSize = 0 }) => Math.max(0, defaultSize));
  const taken = defaults.reduce((sum, size) => sum + size, 0);
  const sharers = defaults.filter((size) => size === 0).length;
  return defaults.map((size) => size || Math.max(0, 100 - taken) / sharers);
}

/** The two panels beside a handle always share what they had together. */
export function resizePair(
  [firstSize, secondSize]: readonly [number, number],
  delta: number,
  [first, second]: readonly [PanelLimits, PanelLimits],
): [number, number] {
  const pair = firstSize + secondSize;
  const minOf = ({ minSize }: PanelLimits) => minSize || DEFAULT_MIN_SIZE;
  const maxOf = ({ maxSize }: PanelLimits) => maxSize || DEFAULT_MAX_SIZE;
  const roomForSecond = clamp(firstSize + delta, minOf(first), pair - minOf(second));
  const wanted = clamp(roomForSecond, minOf(first), maxOf(first));
  const rest = clamp(pair - wanted, minOf(second), maxOf(second));
  return [pair - rest, rest];
}
