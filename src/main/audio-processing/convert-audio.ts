/*
 * Brings recordings to 16 kHz and one channel, and mixes two of them. Bytes that are already such
 * a WAV are copied; others are written to a temporary file, converted by FFmpeg and read back. The
 * mix sends both sides through this conversion first, because samples can only be paired by index
 * when their rates agree. Both exported functions answer input without bytes with an empty buffer.
 */
import { execFile } from "node:child_process";
import { readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { toSafeByteBuffer } from "../../shared/ipc/safe-byte-buffer.ts";
import { resolveFfmpegBinary } from "./ffmpeg-binary.ts";
import { encodeFloat32ToPcm16Wav, parseWavBufferToFloat32 } from "./wav.ts";

const SAMPLE_RATE_HZ = 16_000;
/**
 * The first part found in the type decides, and a type with none of them becomes webm. The result
 * names the temporary input file and also tells whether a recording claims to be WAV.
 */
const EXTENSIONS = [
  ["ogg", "ogg"],
  ["mp4", "m4a"],
  ["m4a", "m4a"],
  ["wav", "wav"],
] as const;

const run = promisify(execFile);

function extensionFromMimeType(mimeType: string): string {
  const type = mimeType.toLowerCase();
  return EXTENSIONS.find(([part]) => type.includes(part))?.[1] ?? "webm";
}

/**
 * Reads the whole file, since the declared type says nothing about rate or channels. The sample
 * width is left open: a 24-bit file with the right rate and one channel is ready too.
 */
function isReadyWav(audio: Uint8Array, mimeType: string): boolean {
  if (extensionFromMimeType(mimeType) !== "wav") return false;
  try {
    const { format, sampleRate } = parseWavBufferToFloat32(audio);
    return sampleRate === SAMPLE_RATE_HZ && format.channels === 1;
  } catch {
    // FFmpeg understands more of them.
    return false;
  }
}

async function convertWithFfmpeg(audio: Uint8Array, mimeType: string): Promise<Buffer> {
  // Stands before the `try`, so that its own message about a missing executable arrives without
  // the prefix for failed conversions.
  const ffmpeg = resolveFfmpegBinary();
  // Two conversions of one mix can start in the same millisecond; the random part gives them
  // different files.
  const stamp = `${Date.now()}-${Math.random().toString(36).slice(2)}`;
  const input = path.join(tmpdir(), `tovrin-in-${stamp}.${extensionFromMimeType(mimeType)}`);
  const output = path.join(tmpdir(), `tovrin-out-${stamp}.wav`);
  // What somebody said, in a folder that everybody can read. FFmpeg keeps the rights of a file.
  const privately = { mode: 0o600, flag: "wx" };
  try {
    // Both files are created before FFmpeg starts, so the output has its narrow rights from the
    // beginning. `wx` makes the write fail when the name is already taken, instead of using a file
    // that somebody else made.
    await Promise.all([writeFile(input, audio, privately), writeFile(output, "", privately)]);
    const rate = String(SAMPLE_RATE_HZ);
    // `-y` is needed because the empty output file already exists; without it FFmpeg would not
    // overwrite it unasked.
    await run(ffmpeg, ["-y", "-i", input, "-ar", rate, "-ac", "1", output], { windowsHide: true });
    return await readFile(output);
  } catch (failure) {
    throw new Error(`ffmpeg conversion failed: ${errorMessage(failure)}`);
  } finally {
    // Waits for both removals before the caller goes on. A file that is missing or cannot be
    // removed does not hide the result or the error.
    await Promise.allSettled([input, output].map((file) => rm(file, { force: true })));
  }
}

/** Any recording as a WAV file of 16 kHz and one channel; empty when there is no sound. */
export async function convertAudioBufferToWavBuffer(
  audioBuffer: unknown,
  mimeType = "audio/webm",
): Promise<Buffer> {
  const audio = toSafeByteBuffer(audioBuffer);
  if (!audio?.length) return Buffer.alloc(0);
  // `Buffer.from` copies the bytes, so a ready WAV comes back in memory of its own, just like a
  // converted one.
  return isReadyWav(audio, mimeType) ? Buffer.from(audio) : convertWithFfmpeg(audio, mimeType);
}

/** Both at once, each half as loud; where only one goes on, that one as it is. */
export async function mixAudioBuffersToWavBuffer(
  leftAudioBuffer: unknown,
  rightAudioBuffer: unknown,
  mimeType = "audio/webm",
): Promise<Buffer> {
  const recordings = [
    toSafeByteBuffer(leftAudioBuffer, "leftAudioBuffer"),
    toSafeByteBuffer(rightAudioBuffer, "rightAudioBuffer"),
  ];
  // A mix needs both sides: with one of them empty the result is empty, not the other recording.
  if (!recordings.every((recording) => recording?.length)) return Buffer.alloc(0);
  const [left, right] = (
    await Promise.all(recordings.map((audio) => convertAudioBufferToWavBuffer(audio, mimeType)))
  ).map(parseWavBufferToFloat32);
  if (!left || !right) return Buffer.alloc(0);
  // The longer one sets the length. With samples 0.4, 0.4 and 0.8, 0.8, 0.8 the result is 0.6,
  // 0.6, 0.8, because the third index finds nothing in the shorter one.
  const [shorter, longer] = [left.samples, right.samples].sort((a, b) => a.length - b.length);
  const mixed = longer?.map((sample, i) => {
    const other = shorter?.[i];
    return other === undefined ? sample : (sample + other) / 2;
  });
  // Both sides have the same rate after conversion, so the left one's holds for the mix.
  return encodeFloat32ToPcm16Wav(mixed ?? [], left.sampleRate);
}
