/*
 * Checks the path of a recording from bytes to samples and back, and with it the conversion and
 * mixing that run a real FFmpeg. Files for the reader are built byte by byte, so that the expected
 * samples can be worked out by hand. The last case checks the search for the executable itself.
 */
import { execFileSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { expect, test, vi } from "vitest";
import { convertAudioBufferToWavBuffer, mixAudioBuffersToWavBuffer } from "./audio-conversion.ts";
import { resolveFfmpegBinary } from "./ffmpeg-binary.ts";
import { encodeFloat32ToPcm16Wav, parseWavBufferToFloat32 } from "./wav-samples.ts";

/**
 * A constant level instead of a wave, so that each expected sample after mixing is simple
 * arithmetic.
 */
const tone = (length: number, level: number) => new Float32Array(length).fill(level);

/** A file of 8 kHz, with a chunk of odd size before its format. */
function createWav(format: number, channels: number, bits: number, data: number[]): Uint8Array {
  // The 54 bytes are 12 for the RIFF header, 10 for the odd chunk with its padding, 24 for the
  // format chunk and 8 for the head of the data chunk. The byte rate at 38 stays zero, which the
  // reader accepts.
  const file = Buffer.alloc(54 + data.length);
  file.write("RIFF____WAVELIST\x01\0\0\0x\0fmt \x10\0\0\0", "latin1");
  file.writeUInt16LE(format, 30);
  file.writeUInt16LE(channels, 32);
  file.writeUInt32LE(8000, 34);
  file.writeUInt16LE((channels * bits) / 8, 42);
  file.writeUInt16LE(bits, 44);
  file.write("data", 46, "latin1");
  file.writeUInt32LE(data.length, 50);
  file.set(data, 54);
  return file;
}

// Samples are little-endian, so the last byte weighs most: 0, 64 is 16384 of 32768, or 0.5, and
// its mean with a silent second channel is 0.25. The 24-bit bytes 0, 0, 0xc0 are -4194304 of
// 8388608, or -0.5.
test.each([
  ["8 bits", createWav(1, 1, 8, [0, 128, 192]), [-1, 0, 0.5]],
  ["16 bits, the mean of two channels", createWav(1, 2, 16, [0, 64, 0, 0]), [0.25]],
  ["24 bits, negative", createWav(1, 1, 24, [0, 0, 0xc0]), [-0.5]],
  ["32 bits", createWav(1, 1, 32, [0, 0, 0, 0x40]), [0.5]],
  ["floats", createWav(3, 1, 32, [0, 0, 0, 0x3f]), [0.5]],
])("a WAV file of %s is read", (_name, file, samples) => {
  const parsed = parseWavBufferToFloat32(file);
  expect([parsed.sampleRate, [...parsed.samples]]).toEqual([8000, samples]);
});

// Each row gets one check further or fails differently: 11 bytes are one short of the RIFF header,
// 44 zeros lack its letters, and the cut file announces two bytes of data but holds one.
test.each([
  [new Uint8Array(11), "WAV file too small."],
  [new Uint8Array(44), "Invalid WAV header."],
  [createWav(7, 1, 8, [0]), "Unsupported WAV encoding format=7 bits=8"],
  [createWav(1, 1, 16, [0, 0]).subarray(0, 55), 'Invalid WAV chunk size for "data".'],
  [createWav(1, 0, 16, []), "Invalid WAV format metadata."],
])("a broken file is refused (%#)", (file, message) => {
  expect(() => parseWavBufferToFloat32(file)).toThrow(message);
});

test("samples are written at full scale and never beyond it", () => {
  // 2 is clamped to 1, and 0.5 times 32767 is 16383.5, which rounds to 16384. The rate of 4000 is
  // raised to the minimum of 8000.
  const wav = encodeFloat32ToPcm16Wav(Float32Array.of(1, -1, 2, 0.5), 4000);
  expect([...new Int16Array(wav.buffer, 44)]).toEqual([32_767, -32_768, 32_767, 16_384]);
  expect(parseWavBufferToFloat32(wav).sampleRate).toBe(8000);
});

test("FFmpeg brings a recording to 16 kHz and leaves no file behind", async () => {
  const countFiles = () =>
    readdirSync(tmpdir()).filter((name) => name.startsWith("tovrin-in-")).length;
  const before = countFiles();
  const wav = encodeFloat32ToPcm16Wav(tone(8000, 0.5), 8000);
  const { sampleRate, samples } = parseWavBufferToFloat32(
    await convertAudioBufferToWavBuffer(wav, "audio/wav"),
  );
  // 8000 samples at 8 kHz last one second, which takes 16000 samples at 16 kHz.
  expect([sampleRate, samples.length]).toEqual([16_000, 16_000]);
  // Three stray bytes pass as webm by default and FFmpeg rejects them. The count after this shows
  // that the input file is removed on failure too.
  await expect(convertAudioBufferToWavBuffer([1, 2, 3])).rejects.toThrow(
    "ffmpeg conversion failed:",
  );
  expect(countFiles()).toBe(before);
});

test("two recordings are mixed to the length of the longer one", async () => {
  // Both are written at the default 16 kHz in one channel, so mixing uses them without FFmpeg. The
  // first two samples are (0.5 + 0.25) / 2 = 0.375 and the third is the longer one's 0.25; three
  // decimals hide the rounding to 16 bits.
  const left = encodeFloat32ToPcm16Wav(tone(2, 0.5));
  const right = encodeFloat32ToPcm16Wav(tone(3, 0.25));
  const mixed = parseWavBufferToFloat32(await mixAudioBuffersToWavBuffer(left, right, "audio/wav"));
  expect([...mixed.samples].map((sample) => sample.toFixed(3))).toEqual([
    "0.375",
    "0.375",
    "0.250",
  ]);
});

test("an FFmpeg that can write Opus is there, also on a machine that has none", () => {
  // The configured path only has to exist, so the running Node executable will do. The spaces show
  // that the value is trimmed.
  vi.stubEnv("FFMPEG_PATH", ` ${process.execPath} `);
  expect(resolveFfmpegBinary()).toBe(process.execPath);
  vi.stubEnv("FFMPEG_PATH", "/nowhere/ffmpeg");
  // With no usable `PATH`, the system search finds nothing, and the executable must come from the
  // package.
  vi.stubEnv("PATH", "/nowhere");
  const encoders = execFileSync(resolveFfmpegBinary(), ["-hide_banner", "-encoders"]);
  expect(encoders.toString()).toContain("libopus");
  vi.unstubAllEnvs();
});
