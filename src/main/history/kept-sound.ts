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

const BITS_PER_SECOND = 32_000;
const MIN_BITS_PER_SECOND = 6000;
/** Some passages need more than the average. */
const USABLE_BITS = LARGEST_BYTES * 8 * 0.8;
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

/** Two hours as they are usually kept, and ten so that they can just be understood. */
function getBitrate(sound: SoundFile): number {
  const affordable = Math.floor(USABLE_BITS / (getDurationMs(sound) / 1000));
  return Math.max(MIN_BITS_PER_SECOND, Math.min(BITS_PER_SECOND, affordable));
}

/** An hour takes most of a minute, of another process: it never is in the memory as a whole. */
export async function compressSound(
  sound: SoundFile,
  signal: AbortSignal,
): Promise<BinaryAttachment> {
  const input = `-loglevel error -threads 1 -f s16le -ar ${sound.sampleRate} -ac 1 -i`;
  const opus = `-c:a libopus -application voip -b:a ${getBitrate(sound)}`;
  const output = `-fs ${LARGEST_BYTES} -f ogg -`;
  const args = [...input.split(" "), sound.file, ...`${opus} ${output}`.split(" ")];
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
