import type { Pcm16Chunk } from "../../../src/shared/audio/pcm-wav.ts";

const BYTES_PER_SAMPLE = 2;

/** All audio of one request, numbered by sample from 0, so that any part can be sent again. */
interface SampleLog {
  readonly chunks: readonly Pcm16Chunk[];
  readonly sampleCount: number;
  append(chunk: Pcm16Chunk): void;
  /** What follows the given sample, in the pieces it was captured in. */
  readFrom(sample: number): Pcm16Chunk[];
}

export function createSampleLog(): SampleLog {
  const chunks: Pcm16Chunk[] = [];
  let sampleCount = 0;
  return {
    chunks,
    get sampleCount() {
      return sampleCount;
    },
    append(chunk) {
      if (chunk.length === 0) return;
      chunks.push(chunk);
      sampleCount += chunk.length / BYTES_PER_SAMPLE;
    },
    readFrom(sample) {
      const found: Pcm16Chunk[] = [];
      let end = sampleCount;
      // Only the newest pieces are ever asked for, however long the recording is.
      for (let index = chunks.length - 1; index >= 0 && end > sample; index -= 1) {
        const chunk = chunks[index] as Pcm16Chunk;
        const start = end - chunk.length / BYTES_PER_SAMPLE;
        found.unshift(start < sample ? chunk.slice((sample - start) * BYTES_PER_SAMPLE) : chunk);
        end = start;
      }
      return found;
    },
  };
}
