import type { MeetingPcmFrame } from "./meeting-pcm-recorder.ts";

/** Ten seconds, half of them spoken: in less, an answer can be as long as what it answers. */
const STRETCH_FRAMES = 100;
const MIN_SPOKEN_FRAMES = 50;
const SPOKEN_LEVEL = 0.01;
/** Wireless speakers play late. */
const MAX_DELAY_FRAMES = 8;
/** An echo reaches 0.7 to 0.95, two people who speak at once 0.45. */
const MIN_LIKENESS = 0.6;
/** What the canceller takes for an echo, it has made quieter by 18 dB. */
const ATTENUATION = 10 ** (18 / 20);

function readLevel(pcm: Uint8Array<ArrayBuffer>): number {
  const samples = new Int16Array(pcm.buffer, pcm.byteOffset, pcm.byteLength / 2);
  const power = samples.reduce((sum, sample) => sum + (sample / 32768) ** 2, 0);
  return Math.sqrt(power / Math.max(1, samples.length));
}

/** An echo may begin in the middle of a frame. */
const smooth = (levels: readonly number[]) =>
  levels.map((level, index) => (level + (levels[index - 1] ?? level)) / 2);

/** From -1 to 1: whether they rise and fall together. */
function compareLevels(a: readonly number[], b: readonly number[]): number {
  const meanOf = (levels: readonly number[]) =>
    levels.reduce((sum, level) => sum + level, 0) / levels.length;
  const [meanA, meanB] = [meanOf(a), meanOf(b)];
  let product = 0;
  let powerA = 0;
  let powerB = 0;
  a.forEach((level, index) => {
    const [fromA, fromB] = [level - meanA, (b[index] ?? 0) - meanB];
    product += fromA * fromB;
    powerA += fromA ** 2;
    powerB += fromB ** 2;
  });
  return product / Math.sqrt(powerA * powerB || 1);
}

/**
 * Whether the microphone hears the computer, and the canceller can't take it out. With headphones it
 * gives up just the same, because there is nothing to find. The answer is yes once in a meeting.
 */
export function createEchoWatch(): (frame: MeetingPcmFrame) => boolean {
  let mic: number[] = [];
  let system: number[] = [];
  let attenuatedFrames = 0;
  let hasTold = false;
  return ({ cleanedMic, system: played, diagnostics }) => {
    if (hasTold || !played || diagnostics.aecState !== "fallback") return false;
    const isAttenuated = diagnostics.fallbackFrames > attenuatedFrames;
    attenuatedFrames = diagnostics.fallbackFrames;
    mic.push(readLevel(cleanedMic) * (isAttenuated ? ATTENUATION : 1));
    system.push(readLevel(played));
    if (mic.length < STRETCH_FRAMES + MAX_DELAY_FRAMES) return false;
    const spoken = smooth(system.slice(0, STRETCH_FRAMES));
    const heard = smooth(mic);
    hasTold =
      spoken.filter((level) => level > SPOKEN_LEVEL).length >= MIN_SPOKEN_FRAMES &&
      Array.from({ length: MAX_DELAY_FRAMES + 1 }, (_, delay) =>
        compareLevels(heard.slice(delay, delay + STRETCH_FRAMES), spoken),
      ).some((likeness) => likeness >= MIN_LIKENESS);
    mic = [];
    system = [];
    return hasTold;
  };
}
