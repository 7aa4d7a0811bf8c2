import { REALTIME_PCM_SAMPLE_RATES, WAV_HEADER_BYTES } from "../../../src/shared/audio/pcm-wav.ts";

/** The sample rate of what this page records as 16-bit mono PCM; 0 for anything else. */
export function readWavSampleRate(file: Uint8Array<ArrayBuffer>): number {
  if (file.byteLength < WAV_HEADER_BYTES) return 0;
  const header = new DataView(file.buffer, file.byteOffset);
  const isMonoPcm16 =
    header.getUint32(0) === 0x52494646 &&
    header.getUint32(36) === 0x64617461 &&
    header.getUint16(20, true) === 1 &&
    header.getUint16(22, true) === 1 &&
    header.getUint16(34, true) === 16;
  const sampleRate = isMonoPcm16 ? header.getUint32(24, true) : 0;
  return REALTIME_PCM_SAMPLE_RATES.find((rate) => rate === sampleRate) ?? 0;
}
