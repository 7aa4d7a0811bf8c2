import { execFile } from "node:child_process";
import { closeSync, openSync, readSync } from "node:fs";
import { promisify } from "node:util";
import {
  REALTIME_PCM_BITS_PER_SAMPLE,
  REALTIME_PCM_CHANNEL_COUNT,
  WAV_HEADER_BYTES,
  writeWavHeader,
} from "../../shared/audio/pcm-wav.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { BinaryAttachment } from "../../shared/history/history-entry-payload.ts";
import { resolveFfmpegBinary } from "../audio-processing/ffmpeg-binary.ts";

const BYTES_PER_SAMPLE = REALTIME_PCM_BITS_PER_SAMPLE / 8;
/** Four minutes: read in a moment, whatever else there is to do. */
const SHORT_BYTES = 8_000_000;
/** Another try from the history sends it through a channel that takes no more. */
const LARGEST_BYTES = 32_000_000;
/** Two hours fit. What follows is the silence of a microphone that was forgotten. */
const OPUS_FOR_SPEECH = `-c:a libopus -application voip -b:a 32k -fs ${LARGEST_BYTES} -f ogg -`;
const run = promisify(execFile);

/** PCM16 of one channel. */
export interface SoundFile {
  file: string;
  sampleRate: number;
  byteLength: number;
}

export const getDurationMs = ({ sampleRate, byteLength }: SoundFile): number =>
  Math.round((byteLength / BYTES_PER_SAMPLE / sampleRate) * 1000);

export const isShort = ({ byteLength }: SoundFile): boolean => byteLength <= SHORT_BYTES;

/** As much of it as an entry can hold. */
export function readAsWav({ file, sampleRate, byteLength }: SoundFile): BinaryAttachment {
  const most = Math.min(byteLength, LARGEST_BYTES);
  const dataBytes = most - (most % BYTES_PER_SAMPLE);
  const bytes = new Uint8Array(WAV_HEADER_BYTES + dataBytes);
  writeWavHeader(new DataView(bytes.buffer), {
    sampleRate,
    dataBytes,
    channelCount: REALTIME_PCM_CHANNEL_COUNT,
    bitsPerSample: REALTIME_PCM_BITS_PER_SAMPLE,
  });
  const source = openSync(file, "r");
  try {
    readSync(source, bytes, WAV_HEADER_BYTES, dataBytes, 0);
  } finally {
    closeSync(source);
  }
  return { mimeType: "audio/wav", bytes };
}

/** An hour takes most of a minute, of another process: it never is in the memory as a whole. */
export async function compressSound(
  sound: SoundFile,
  signal: AbortSignal,
): Promise<BinaryAttachment> {
  const input = `-loglevel error -threads 1 -f s16le -ar ${sound.sampleRate} -ac 1 -i`;
  const args = [...input.split(" "), sound.file, ...OPUS_FOR_SPEECH.split(" ")];
  const options = { encoding: "buffer", maxBuffer: 2 * LARGEST_BYTES, windowsHide: true } as const;
  try {
    const { stdout } = await run(resolveFfmpegBinary(), args, { ...options, signal });
    return { mimeType: "audio/ogg", bytes: new Uint8Array(stdout) };
  } catch (error) {
    signal.throwIfAborted();
    console.warn("[history] only the beginning of a long sound is kept:", errorMessage(error));
    return readAsWav(sound);
  }
}
