/*
 * Checks the WAV reader and writer on small files with known samples, then mixing and conversion
 * with a real FFmpeg. The mix joins recordings of different rate and length, so one case covers
 * resampling, averaging and the tail of the longer one. Temporary files are compared before and
 * after, including after a failed conversion.
 */
import { readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { expect, it } from "vitest";
import { writeWavHeader } from "../../shared/audio/pcm-wav.ts";
import { convertAudioBufferToWavBuffer, mixAudioBuffersToWavBuffer } from "./convert-audio.ts";
import { encodeFloat32ToPcm16Wav, parseWavBufferToFloat32 } from "./wav.ts";

/** A file of the given format, with an odd chunk before its data. */
function createWav(channelCount: number, bitsPerSample: number, data: number[]): Buffer {
  // The header is cut at 36, where the format chunk ends and the data chunk begins, and a 12-byte
  // note goes between them: 8 bytes of head, 3 of content, 1 of padding. A reader that forgot the
  // padding would look for the next chunk one byte early.
  const header = Buffer.alloc(44);
  const format = { sampleRate: 48_000, channelCount, bitsPerSample, dataBytes: data.length };
  writeWavHeader(new DataView(header.buffer, header.byteOffset, 44), format);
  const note = Buffer.from([...Buffer.from("LIST"), 3, 0, 0, 0, 1, 2, 3, 0]);
  return Buffer.concat([header.subarray(0, 36), note, header.subarray(36), Buffer.from(data)]);
}

// In the stereo row the channels are 0x4000 and 0xc000, or 0.5 and -0.5, and their mean is 0.
it.each([
  { name: "8 bits", wav: createWav(1, 8, [0, 128, 192]), samples: [-1, 0, 0.5] },
  { name: "16 bits, stereo", wav: createWav(2, 16, [0, 0x40, 0, 0xc0]), samples: [0] },
  { name: "24 bits", wav: createWav(1, 24, [0, 0, 0xc0]), samples: [-0.5] },
])("reads a WAV file of $name", ({ wav, samples }) => {
  expect([...parseWavBufferToFloat32(wav).samples]).toEqual(samples);
});

// The cut file announces four bytes of data and has two. "RIFF....WAVE" is exactly 12 bytes, so it
// passes the checks of size and header and fails only for want of chunks.
it.each([
  ["cut off", createWav(1, 16, [0, 0, 0, 0]).subarray(0, -2), 'Invalid WAV chunk size for "data".'],
  ["no sound at all", Buffer.from("RIFF....WAVE"), "WAV fmt chunk not found."],
  ["another file", Buffer.alloc(64), "Invalid WAV header."],
])("refuses a WAV file that is %s", (_name, wav, message) => {
  expect(() => parseWavBufferToFloat32(wav)).toThrow(message);
});

it("writes samples within their bounds", () => {
  // 4000 is below the minimum rate, so the field at byte 24 of the header reads 8000.
  const wav = encodeFloat32ToPcm16Wav([1, -1, 2], 4000);
  expect([44, 46, 48].map((offset) => wav.readInt16LE(offset))).toEqual([32_767, -32_768, 32_767]);
  expect(wav.readUInt32LE(24)).toBe(8000);
});

it("mixes two recordings of any rate, and leaves nothing behind", async () => {
  const files = () => readdirSync(tmpdir()).filter((name) => /^tovrin-(in|out)-/.test(name));
  const before = files();
  const second = (level: number, rate: number, seconds: number) =>
    encodeFloat32ToPcm16Wav(new Float32Array(rate * seconds).fill(level), rate);
  // The first recording already fits; the second is brought down from 48 kHz. Two seconds at 16
  // kHz are 32000 samples. Sample 8000 lies at half a second, where both sound: (0.4 + 0.8) / 2 =
  // 0.6. Sample 24000 lies at 1.5 seconds, where only the second is left. The tolerance allows for
  // resampling and rounding.
  const mixed = await mixAudioBuffersToWavBuffer(
    second(0.4, 16_000, 1),
    second(0.8, 48_000, 2),
    "audio/wav",
  );
  const { sampleRate, samples } = parseWavBufferToFloat32(mixed);
  expect([sampleRate, samples.length]).toEqual([16_000, 32_000]);
  expect([samples[8000], samples[24_000]]).toEqual([
    expect.closeTo(0.6, 2),
    expect.closeTo(0.8, 2),
  ]);
  await expect(convertAudioBufferToWavBuffer(Buffer.from("noise"))).rejects.toThrow(
    "ffmpeg conversion failed",
  );
  expect(files()).toEqual(before);
});
