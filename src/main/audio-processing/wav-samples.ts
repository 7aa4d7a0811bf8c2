/*
 * Reads WAV files into one channel of floats and writes such floats as 16-bit WAV. Reading first
 * maps the chunks of the file by name, then checks the format, and only then picks a reader for
 * the sample encoding and averages the channels of each frame. Broken or unsupported files end in
 * an error that names the problem. Writing limits both rate and samples to what the file should
 * hold.
 */
import { WAV_HEADER_BYTES, writeWavHeader } from "../../shared/audio/pcm-wav.ts";
import { toSafeByteBuffer } from "../../shared/ipc/safe-byte-buffer.ts";

/**
 * The letters "RIFF", a size of four bytes and the letters "WAVE"; the first chunk follows them.
 */
const MIN_FILE_BYTES = 12;
const DEFAULT_SAMPLE_RATE = 16_000;
const MIN_SAMPLE_RATE = 8000;

interface WavFileFormat {
  audioFormat: number;
  channels: number;
  bitsPerSample: number;
  byteRate: number;
  blockAlign: number;
}

interface ParsedWav {
  sampleRate: number;
  /** One value a frame: the mean of its channels. */
  samples: Float32Array;
  format: WavFileFormat;
}

type SampleReader = (data: DataView, offset: number) => number;

/**
 * Keyed by audio format and bits. Integers are divided by half their range, so the lowest value
 * gives exactly -1 and the highest stays just below 1. Eight-bit samples are unsigned around 128:
 * 192 gives 64 / 128 = 0.5. For 24 bits only the top byte is read as signed, which carries the
 * sign: 0, 0, 0xc0 is -64 shifted by 16, or -0.5.
 */
const SAMPLE_READERS: Record<string, SampleReader> = {
  "1/8": (data, offset) => (data.getUint8(offset) - 128) / 128,
  "1/16": (data, offset) => data.getInt16(offset, true) / 32_768,
  "1/24": (data, offset) =>
    ((data.getInt8(offset + 2) << 16) | data.getUint16(offset, true)) / 8_388_608,
  "1/32": (data, offset) => data.getInt32(offset, true) / 2_147_483_648,
  "3/32": (data, offset) => data.getFloat32(offset, true),
};

/**
 * Chunks may come in any order, and a repeated name keeps the last one. Fewer than 8 bytes at the
 * end cannot be a chunk and are ignored.
 */
function findChunks(file: DataView): Map<string, DataView> {
  const readId = (offset: number) =>
    String.fromCharCode(...[0, 1, 2, 3].map((i) => file.getUint8(offset + i)));
  if (readId(0) !== "RIFF" || readId(8) !== "WAVE") throw new Error("Invalid WAV header.");
  const chunks = new Map<string, DataView>();
  let offset = MIN_FILE_BYTES;
  while (offset + 8 <= file.byteLength) {
    const id = readId(offset);
    const size = file.getUint32(offset + 4, true);
    offset += 8;
    if (offset + size > file.byteLength) throw new Error(`Invalid WAV chunk size for "${id}".`);
    // The offset counts from the start of the underlying buffer, so the view given to this
    // function has to begin there as well.
    chunks.set(id, new DataView(file.buffer, offset, size));
    // Chunks start at even positions: after one byte of content the next one begins two bytes on.
    offset += size + (size % 2);
  }
  return chunks;
}

export function parseWavBufferToFloat32(wavBuffer: unknown): ParsedWav {
  const bytes = toSafeByteBuffer(wavBuffer, "wavBuffer");
  if (!bytes || bytes.length < MIN_FILE_BYTES) throw new Error("WAV file too small.");
  const chunks = findChunks(new DataView(bytes.buffer));
  const header = chunks.get("fmt ");
  const data = chunks.get("data");
  // The fields below reach up to byte 15, so a shorter chunk would make the reads fail with a less
  // telling error.
  if (header && header.byteLength < 16) throw new Error("Invalid fmt chunk.");
  if (!header) throw new Error("WAV fmt chunk not found.");
  if (!data) throw new Error("WAV data chunk not found.");

  const sampleRate = header.getUint32(4, true);
  const format: WavFileFormat = {
    audioFormat: header.getUint16(0, true),
    channels: header.getUint16(2, true),
    bitsPerSample: header.getUint16(14, true),
    byteRate: header.getUint32(8, true),
    blockAlign: header.getUint16(12, true),
  };
  const { audioFormat, channels, bitsPerSample } = format;
  // Zero channels would later divide a sum by zero and fill the samples with NaN.
  if (!channels || !sampleRate || !bitsPerSample) throw new Error("Invalid WAV format metadata.");
  if (bitsPerSample % 8) throw new Error(`Unsupported WAV bitsPerSample: ${bitsPerSample}`);

  const sampleBytes = bitsPerSample / 8;
  // The file's own frame size wins; zero is replaced by the computed one, such as 2 channels of 2
  // bytes = 4. An incomplete frame at the end is dropped: 10 bytes give 2 frames.
  const frameBytes = format.blockAlign || channels * sampleBytes;
  const samples = new Float32Array(Math.floor(data.byteLength / frameBytes));
  const read = SAMPLE_READERS[`${audioFormat}/${bitsPerSample}`];
  // An unknown encoding matters only when there is a frame to decode; without one the result is
  // simply empty.
  if (!read && samples.length > 0) {
    throw new Error(`Unsupported WAV encoding format=${audioFormat} bits=${bitsPerSample}`);
  }
  for (let frame = 0; read && frame < samples.length; frame += 1) {
    let sum = 0;
    for (let channel = 0; channel < channels; channel += 1) {
      // For the stereo bytes 0, 64, 0, 0 this adds 0.5 and 0, and the mean below is 0.25.
      sum += read(data, frame * frameBytes + channel * sampleBytes);
    }
    samples[frame] = sum / channels;
  }
  return { sampleRate, samples, format };
}

export function encodeFloat32ToPcm16Wav(
  samples: Float32Array,
  sampleRate = DEFAULT_SAMPLE_RATE,
): Uint8Array<ArrayBuffer> {
  // 4000 becomes 8000 and 44100.7 becomes 44100; NaN and infinity give the default of 16000.
  const rate = Number.isFinite(sampleRate)
    ? Math.max(MIN_SAMPLE_RATE, Math.floor(sampleRate))
    : DEFAULT_SAMPLE_RATE;
  const dataBytes = samples.length * 2;
  const file = new DataView(new ArrayBuffer(WAV_HEADER_BYTES + dataBytes));
  writeWavHeader(file, { sampleRate: rate, channelCount: 1, bitsPerSample: 16, dataBytes });
  samples.forEach((sample, i) => {
    // `setInt16` wraps instead of limiting: without the clamp a sample of 2 would be 65534 and end
    // up as -2.
    const clamped = Math.max(-1, Math.min(1, sample));
    // The 16-bit range has one more step below zero, so each side has its own factor: -1 becomes
    // -32768 and 1 becomes 32767.
    const value = Math.round(clamped * (clamped < 0 ? 32_768 : 32_767));
    file.setInt16(WAV_HEADER_BYTES + i * 2, value, true);
  });
  return new Uint8Array(file.buffer);
}
