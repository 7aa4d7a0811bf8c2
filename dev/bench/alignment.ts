const RATE_HZ = 16_000;
const WINDOW_SAMPLES = 8000;
const COARSE_STEP = 8;

function similarity(heard: Int16Array, at: number, played: Int16Array, from: number, step: number) {
  let [product, heardPower, playedPower] = [0, 0, 0];
  for (let i = 0; i < WINDOW_SAMPLES; i += step) {
    const a = heard[at + i] ?? 0;
    const b = played[from + i] ?? 0;
    product += a * b;
    heardPower += a * a;
    playedPower += b * b;
  }
  return product / Math.sqrt(heardPower * playedPower || 1);
}

/** Where in the microphone's file half a second of a recording comes from, in samples. */
export function findInFile(
  heard: Int16Array,
  at: number,
  played: Int16Array,
  reachSamples: number,
): number {
  const findBest = (centre: number, reach: number, distance: number, step: number) => {
    let best = { from: centre, likeness: -1 };
    for (let from = centre - reach; from <= centre + reach; from += distance) {
      const likeness = similarity(heard, at, played, from, step);
      if (likeness > best.likeness) best = { from, likeness };
    }
    return best.from;
  };
  return findBest(findBest(at, reachSamples, 2, COARSE_STEP), 2, 1, 1);
}

/** Sound of the file that is missing before the recording's first sample; what the browser's voice
 * processing holds back counts as present. */
export function measureLostStartMs(heard: Int16Array, played: Int16Array): number {
  const at = Math.min(WINDOW_SAMPLES / 2, heard.length - WINDOW_SAMPLES);
  return ((findInFile(heard, at, played, RATE_HZ / 2) - at) * 1000) / RATE_HZ;
}
