import type { Pcm16Chunk } from "../audio/pcm-wav.ts";

/** The next piece of what is being said. */
export interface RecordingSound {
  requestId: string;
  sampleRate: number;
  audio: Pcm16Chunk;
}

/** It comes from a page, and names files. */
export const isRequestId = (value: unknown): value is string =>
  typeof value === "string" && /^[\w-]{1,128}$/.test(value);
