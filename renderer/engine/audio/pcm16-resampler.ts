import type { Pcm16Chunk } from "../../../src/shared/audio/pcm-wav.ts";

function requirePcmSampleRate(value: number): number {
  const sampleRate = Number(value);
  if (sampleRate === 16000 || sampleRate === 24000) return sampleRate;
  throw new Error(`Unsupported PCM sample rate '${value}'.`);
}

/**
 * Linear interpolation between 16 and 24 kHz. The position and the last samples carry over from
 * block to block, so that the cuts between the blocks cannot be heard.
 */
export class Pcm16StreamingResampler {
  readonly inputSampleRateHz: number;
  readonly outputSampleRateHz: number;
  readonly #step: number;
  #samples = new Int16Array(0);
  #nextSourcePosition = 0;
  #finished = false;

  constructor(inputSampleRateHz: number, outputSampleRateHz: number) {
    this.inputSampleRateHz = requirePcmSampleRate(inputSampleRateHz);
    this.outputSampleRateHz = requirePcmSampleRate(outputSampleRateHz);
    this.#step = this.inputSampleRateHz / this.outputSampleRateHz;
  }

  push(block: Uint8Array): Pcm16Chunk {
    if (this.#finished) throw new Error("PCM resampler is already flushed.");
    const kept = this.#samples;
    const addedSamples = block.length >> 1;
    this.#samples = new Int16Array(kept.length + addedSamples);
    this.#samples.set(kept);
    new Uint8Array(this.#samples.buffer).set(block.subarray(0, addedSamples * 2), kept.length * 2);
    return this.#produce(false);
  }

  flush(): Pcm16Chunk {
    if (this.#finished) return new Uint8Array(0);
    this.#finished = true;
    return this.#produce(true);
  }

  #produce(final: boolean): Pcm16Chunk {
    const samples = this.#samples;
    const last = samples.length - 1;
    const output = new Int16Array(Math.ceil(samples.length / this.#step) + 1);
    let count = 0;
    let position = this.#nextSourcePosition;
    while (position < last || (final && position === last)) {
      const index = Math.floor(position);
      const left = samples[index] ?? 0;
      const right = samples[index + 1] ?? left;
      output[count] = Math.round(left + (right - left) * (position - index));
      count += 1;
      position += this.#step;
    }
    // One sample before the next position stays, as the left neighbour of the next block.
    const dropped = Math.max(0, Math.floor(position) - 1);
    this.#samples = samples.slice(dropped);
    this.#nextSourcePosition = position - dropped;
    return new Uint8Array(output.buffer.slice(0, count * 2));
  }
}

export function resamplePcm16Chunks(
  chunks: readonly Uint8Array[],
  inputSampleRateHz: number,
  outputSampleRateHz: number,
): Pcm16Chunk[] {
  const resampler = new Pcm16StreamingResampler(inputSampleRateHz, outputSampleRateHz);
  const blocks = chunks.map((chunk) => resampler.push(chunk));
  return [...blocks, resampler.flush()].filter((block) => block.length > 0);
}
