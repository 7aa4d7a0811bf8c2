const SAMPLE_RATE_HZ = 16000;
const LOWEST_VOICE_HZ = 75;
const HIGHEST_VOICE_HZ = 300;
const WINDOW = 640;
const LEAST_LIKENESS = 0.6;

/** How alike a stretch is to itself so many samples later, from -1 to 1. */
function likeness(samples: Int16Array, start: number, lag: number): number {
  let product = 0;
  let power = 0;
  for (let i = start; i < start + WINDOW; i += 1) {
    const sample = samples[i] ?? 0;
    const later = samples[i + lag] ?? 0;
    product += sample * later;
    power += (sample * sample + later * later) / 2;
  }
  return power > 0 ? product / power : 0;
}

function pitchAt(samples: Int16Array, start: number): number | null {
  let best = { lag: 0, likeness: LEAST_LIKENESS };
  const longest = Math.floor(SAMPLE_RATE_HZ / LOWEST_VOICE_HZ);
  for (let lag = Math.ceil(SAMPLE_RATE_HZ / HIGHEST_VOICE_HZ); lag <= longest; lag += 1) {
    const found = likeness(samples, start, lag);
    // Twice the period fits as well; the shortest that fits nearly as well is the pitch.
    if (found > best.likeness + 0.02) best = { lag, likeness: found };
  }
  return best.lag > 0 ? SAMPLE_RATE_HZ / best.lag : null;
}

/** The middle pitch of a voice in Hz; null where nobody speaks. */
export function medianPitch(samples: Int16Array): number | null {
  const pitches: number[] = [];
  for (let start = 0; start + 2 * WINDOW < samples.length; start += WINDOW) {
    const pitch = pitchAt(samples, start);
    if (pitch) pitches.push(pitch);
  }
  return pitches.sort((a, b) => a - b)[Math.floor(pitches.length / 2)] ?? null;
}
