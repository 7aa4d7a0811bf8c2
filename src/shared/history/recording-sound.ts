import type { Pcm16Chunk } from "../audio/pcm-wav.ts";

/** The next piece of what is being said. */
export interface RecordingSound {
  requestId: string;
  sampleRate: number;
  audio: Pcm16Chunk;
}
