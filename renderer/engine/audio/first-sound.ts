/** Whoever spoke into a longer silence would lose a syllable, or with a headset that connects a word. */
const PROMPT_MS = 200;
/** A broken one never gives any. */
export const FIRST_SOUND_TIMEOUT_MS = 3000;
const CHECK_MS = 10;

/**
 * The longest silence of each microphone so far, by its group of devices. On Linux, whatever is the
 * default has one and the same: a headset that takes that place is known as slow from its second time on.
 */
const silencesMs = new Map<string, number>();

/** Not in the types: Chromium alone counts what a microphone delivers. */
type CountingTrack = MediaStreamTrack & { stats?: { deliveredFrames: number } };

async function measureSilence(track: CountingTrack, groupId: string): Promise<boolean> {
  const startedAtMs = performance.now();
  let silentMs = 0;
  while (track.stats?.deliveredFrames === 0 && silentMs < FIRST_SOUND_TIMEOUT_MS) {
    await new Promise((resolve) => setTimeout(resolve, CHECK_MS));
    silentMs = performance.now() - startedAtMs;
    // Closed so soon, it has told nothing of itself.
    if (track.readyState === "ended") return false;
  }
  silencesMs.set(groupId, Math.max(silentMs, silencesMs.get(groupId) ?? 0));
  return silentMs < FIRST_SOUND_TIMEOUT_MS;
}

/**
 * An audio graph plays zeros while a Bluetooth headset is still connecting. Nobody should wait for a
 * microphone that has always been prompt: its first sound comes some 20 ms after the graph. False for one
 * that gives none.
 */
export async function waitForSlowMicrophone(track: CountingTrack | undefined): Promise<boolean> {
  if (track?.stats?.deliveredFrames !== 0) return true;
  const { groupId = "" } = track.getSettings();
  const isPrompt = (silencesMs.get(groupId) ?? PROMPT_MS) < PROMPT_MS;
  const silence = measureSilence(track, groupId);
  return isPrompt || silence;
}
