/*
 * Turns recordings into 16 kHz mono WAV and mixes two of them into one. A WAV that already fits is
 * returned as it is; other input goes through FFmpeg by way of two temporary files, which are
 * removed whatever happens. Mixing first converts both sides, so that samples of equal index
 * belong to the same moment, and then averages them. Empty input gives an empty array without
 * starting FFmpeg.
 */
import { execFile } from "node:child_process";
import { readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { toSafeByteBuffer } from "../../shared/ipc/safe-byte-buffer.ts";
import { resolveFfmpegBinary } from "./ffmpeg-binary.ts";
import { encodeFloat32ToPcm16Wav, parseWavBufferToFloat32 } from "./wav-samples.ts";

const TARGET_SAMPLE_RATE = 16_000;
const run = promisify(execFile);

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * Looks for a part of the type, so parameters do no harm: "audio/ogg;codecs=opus" gives "ogg". A
 * type that matches nothing is treated as webm.
 */
function extensionFromMimeType(mimeType: string): string {
  const type = mimeType.toLowerCase();
  if (type.includes("ogg")) return "ogg";
  if (type.includes("mp4") || type.includes("m4a")) return "m4a";
  return type.includes("wav") ? "wav" : "webm";
}

/**
 * A WAV that cannot be parsed is not an error here: false sends it on to FFmpeg. The sample width
 * is not compared, so a mono 16 kHz file of 24 bits passes unchanged too.
 */
function isTargetWav(bytes: Bytes, mimeType: string): boolean {
  if (!mimeType.toLowerCase().includes("wav")) return false;
  try {
    const { format, sampleRate } = parseWavBufferToFloat32(bytes);
    return sampleRate === TARGET_SAMPLE_RATE && format.channels === 1;
  } catch {
    return false;
  }
}

/** Any recording as 16 kHz mono WAV. */
export async function convertAudioBufferToWavBuffer(
  audioBuffer: unknown,
  mimeType = "audio/webm",
): Promise<Bytes> {
  const bytes = toSafeByteBuffer(audioBuffer, "audioBuffer");
  if (!bytes?.length) return new Uint8Array(0);
  if (isTargetWav(bytes, mimeType)) return bytes;

  // Resolved outside the `try`, so a missing executable is reported in its own words and not as a
  // failed conversion.
  const ffmpeg = resolveFfmpegBinary();
  // Mixing runs two conversions at once, often in the same millisecond; the random part keeps
  // their file names apart.
  const stamp = `${Date.now()}-${Math.random().toString(36).slice(2)}`;
  const input = join(tmpdir(), `tovrin-in-${stamp}.${extensionFromMimeType(mimeType)}`);
  const output = join(tmpdir(), `tovrin-out-${stamp}.wav`);
  try {
    await writeFile(input, bytes);
    await run(ffmpeg, ["-y", "-i", input, "-ar", String(TARGET_SAMPLE_RATE), "-ac", "1", output]);
    return new Uint8Array(await readFile(output));
  } catch (failure) {
    throw new Error(`ffmpeg conversion failed: ${(failure as Error).message}`);
  } finally {
    // `force` accepts an output that was not written, and `allSettled` keeps a failed removal from
    // replacing the result or the error above.
    await Promise.allSettled([input, output].map((file) => rm(file, { force: true })));
  }
}

/** Both at half level where both have sound; beyond the shorter one's end the other as it is. */
export async function mixAudioBuffersToWavBuffer(
  leftAudioBuffer: unknown,
  rightAudioBuffer: unknown,
  mimeType = "audio/webm",
): Promise<Bytes> {
  const buffers = [
    toSafeByteBuffer(leftAudioBuffer, "leftAudioBuffer"),
    toSafeByteBuffer(rightAudioBuffer, "rightAudioBuffer"),
  ];
  // One empty side is enough for an empty result; the other is not returned alone.
  if (buffers.some((buffer) => !buffer?.length)) return new Uint8Array(0);
  const converted = await Promise.all(
    buffers.map((buffer) => convertAudioBufferToWavBuffer(buffer, mimeType)),
  );
  // Sorting by length lets the loop run over the longer recording, where an index past the shorter
  // one's end reads as undefined. Halving the sum keeps two full-scale samples within -1 to 1: 1
  // and 1 give 1, not 2.
  const [shorter, longer] = converted
    .map((wav) => parseWavBufferToFloat32(wav).samples)
    .sort((a, b) => a.length - b.length);
  const mixed = Float32Array.from(longer ?? [], (sample, i) => {
    const other = shorter?.[i];
    return other === undefined ? sample : (sample + other) / 2;
  });
  return encodeFloat32ToPcm16Wav(mixed, TARGET_SAMPLE_RATE);
}
