/*
 * Decodes WAV files to floats of one channel and encodes floats as 16-bit WAV. For decoding, one
 * pass over the chunks collects the format and the place of the sound data; the samples are then
 * read straight from the original bytes with a reader chosen by encoding and width. Every position
 * counts from the start of the view over the input. Encoding writes a header of fixed size and one
 * clamped sample after another.
 */
import { WAV_HEADER_BYTES, writeWavHeader } from "../../shared/audio/pcm-wav.ts";
import { toSafeByteBuffer } from "../../shared/ipc/safe-byte-buffer.ts";

const DEFAULT_SAMPLE_RATE_HZ = 16_000;
const MIN_SAMPLE_RATE_HZ = 8000;
/**
 * "RIFF", a four-byte size and "WAVE". A file of just this length passes the size check and is
 * then refused for its missing chunks.
 */
const RIFF_HEADER_BYTES = 12;
const CHUNK_HEADER_BYTES = 8;
const INTEGER_PCM = 1;
const FLOAT_PCM = 3;

interface WavFormat {
  audioFormat: number;
  channels: number;
  byteRate: number;
  blockAlign: number;
  bitsPerSample: number;
}

export interface ParsedWav {
  sampleRate: number;
  /** One a frame: the mean of its channels, from -1 to 1. */
  samples: Float32Array;
  format: WavFormat;
}

type ReadSample = (view: DataView, offset: number) => number;

/**
 * The low two bytes are unsigned and the top one is signed, so the shift extends the sign: 0xff,
 * 0xff, 0xff is 65535 combined with -65536, which gives -1. Reading the top byte as unsigned would
 * turn it into 16777215.
 */
function readInt24(view: DataView, offset: number): number {
  return view.getUint16(offset, true) | (view.getInt8(offset + 2) << 16);
}

/**
 * The divisor is half the integer range, so -1 can be reached and 1 cannot: the 16-bit value 32767
 * gives about 0.99997. Eight-bit samples have no sign and rest at 128, which is subtracted first.
 * Floats are taken as they are, even beyond -1 and 1.
 */
const SAMPLE_READERS: Readonly<Record<string, ReadSample>> = {
  [`${INTEGER_PCM}/8`]: (view, offset) => (view.getUint8(offset) - 128) / 128,
  [`${INTEGER_PCM}/16`]: (view, offset) => view.getInt16(offset, true) / 2 ** 15,
  [`${INTEGER_PCM}/24`]: (view, offset) => readInt24(view, offset) / 2 ** 23,
  [`${INTEGER_PCM}/32`]: (view, offset) => view.getInt32(offset, true) / 2 ** 31,
  [`${FLOAT_PCM}/32`]: (view, offset) => view.getFloat32(offset, true),
};

function readText(view: DataView, offset: number): string {
  return String.fromCharCode(...[0, 1, 2, 3].map((i) => view.getUint8(offset + i)));
}

/**
 * Needs the 16 bytes that all these fields take up; a longer chunk is accepted and its rest
 * ignored.
 */
function readFormat(view: DataView, start: number, size: number) {
  if (size < 16) throw new Error("Invalid fmt chunk.");
  return {
    sampleRate: view.getUint32(start + 4, true),
    format: {
      audioFormat: view.getUint16(start, true),
      channels: view.getUint16(start + 2, true),
      byteRate: view.getUint32(start + 8, true),
      blockAlign: view.getUint16(start + 12, true),
      bitsPerSample: view.getUint16(start + 14, true),
    },
  };
}

/**
 * Sound data may come before the format, since both are only judged after the loop. When a chunk
 * is repeated, the last one counts.
 */
function findChunks(view: DataView) {
  let head: ReturnType<typeof readFormat> | null = null;
  let data: { start: number; size: number } | null = null;
  let offset = RIFF_HEADER_BYTES;
  // A rest of fewer than 8 bytes cannot hold a chunk header, so the walk ends there without an
  // error.
  while (view.byteLength - offset >= CHUNK_HEADER_BYTES) {
    const id = readText(view, offset);
    const size = view.getUint32(offset + 4, true);
    const start = offset + CHUNK_HEADER_BYTES;
    // Checked for chunks of any name, because a wrong size would also misplace all that follow.
    if (start + size > view.byteLength) throw new Error(`Invalid WAV chunk size for "${id}".`);
    if (id === "fmt ") head = readFormat(view, start, size);
    if (id === "data") data = { start, size };
    // A chunk of odd size has a byte of padding.
    offset = start + size + (size % 2);
  }
  if (!head) throw new Error("WAV fmt chunk not found.");
  if (!data) throw new Error("WAV data chunk not found.");
  return { ...head, data };
}

export function parseWavBufferToFloat32(wavBuffer: unknown): ParsedWav {
  const bytes = toSafeByteBuffer(wavBuffer, "wavBuffer");
  if (!bytes || bytes.length < RIFF_HEADER_BYTES) throw new Error("WAV file too small.");
  // The bytes may be a window into a larger buffer, so the view takes their offset and length and
  // not the whole buffer.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (readText(view, 0) !== "RIFF" || readText(view, 8) !== "WAVE") {
    throw new Error("Invalid WAV header.");
  }
  const { data, format, sampleRate } = findChunks(view);
  const { audioFormat, bitsPerSample, blockAlign, channels } = format;
  // A channel count of zero would make each mean 0 / 0, and a width of zero leaves no sample to
  // read.
  if (!channels || !sampleRate || !bitsPerSample) throw new Error("Invalid WAV format metadata.");
  if (bitsPerSample % 8) throw new Error(`Unsupported WAV bitsPerSample: ${bitsPerSample}`);
  const sampleBytes = bitsPerSample / 8;
  // The declared frame size is used for the step from frame to frame, with the computed one in
  // place of zero: 2 channels of 3 bytes give 6.
  const frameBytes = blockAlign || channels * sampleBytes;
  // Rounding down leaves out a frame that is cut short: 7 bytes in frames of 4 give one sample.
  const samples = new Float32Array(Math.floor(data.size / frameBytes));
  const read = SAMPLE_READERS[`${audioFormat}/${bitsPerSample}`];
  // A file without frames is accepted in any encoding. Past this check a reader exists whenever
  // the loop runs, so the fallback to 0 inside it does not replace real samples.
  if (!read && samples.length > 0) {
    throw new Error(`Unsupported WAV encoding format=${audioFormat} bits=${bitsPerSample}`);
  }
  for (let frame = 0; frame < samples.length; frame += 1) {
    let sum = 0;
    for (let channel = 0; channel < channels; channel += 1) {
      // With 0x4000 and 0xc000 in one frame the sum is 0.5 - 0.5, so opposite channels cancel to
      // silence.
      sum += read?.(view, data.start + frame * frameBytes + channel * sampleBytes) ?? 0;
    }
    samples[frame] = sum / channels;
  }
  return { sampleRate, samples, format };
}

/**
 * Takes plain arrays as well as typed ones. The rate is rounded down and raised to at least 8000;
 * one that is not finite gives 16000. Samples are not resampled for it: a raised rate only makes
 * them play faster.
 */
export function encodeFloat32ToPcm16Wav(
  samples: ArrayLike<number>,
  sampleRate: number = DEFAULT_SAMPLE_RATE_HZ,
): Buffer<ArrayBuffer> {
  const wav = Buffer.alloc(WAV_HEADER_BYTES + 2 * samples.length);
  const view = new DataView(wav.buffer, wav.byteOffset, wav.byteLength);
  writeWavHeader(view, {
    sampleRate: Number.isFinite(sampleRate)
      ? Math.max(MIN_SAMPLE_RATE_HZ, Math.floor(sampleRate))
      : DEFAULT_SAMPLE_RATE_HZ,
    channelCount: 1,
    bitsPerSample: 16,
    dataBytes: 2 * samples.length,
  });
  for (let i = 0; i < samples.length; i += 1) {
    // Values beyond full scale are cut off here, because `setInt16` would wrap them around: 2
    // would be stored as -2.
    const sample = Math.max(-1, Math.min(1, samples[i] ?? 0));
    // Each side of zero has its own full scale, as 16 bits reach from -32768 to 32767. One common
    // factor of 32768 would turn a sample of 1 into -32768.
    const value = Math.round(sample * (sample < 0 ? 32_768 : 32_767));
    view.setInt16(WAV_HEADER_BYTES + 2 * i, value, true);
  }
  return wav;
}
