export const REALTIME_PCM_SAMPLE_RATE = 16000;
/** Those that the cloud service takes. */
export const REALTIME_PCM_SAMPLE_RATES = [16000, 24000] as const;
export type RealtimePcmSampleRate = (typeof REALTIME_PCM_SAMPLE_RATES)[number];
export const REALTIME_PCM_CHANNEL_COUNT = 1;
export const REALTIME_PCM_BITS_PER_SAMPLE = 16;

/** Signed 16-bit little-endian mono samples; the receiver owns the bytes. */
export type Pcm16Chunk = Uint8Array<ArrayBuffer>;

export const WAV_HEADER_BYTES = 44;

export function encodePcmChunksToWavBytes(
  chunks: readonly Pcm16Chunk[] | null | undefined,
  options: { sampleRate?: number; channelCount?: number; bitsPerSample?: number } = {},
): Uint8Array<ArrayBuffer> | null {
  const {
    sampleRate = REALTIME_PCM_SAMPLE_RATE,
    channelCount = REALTIME_PCM_CHANNEL_COUNT,
    bitsPerSample = REALTIME_PCM_BITS_PER_SAMPLE,
  } = options;
  const blocks = (Array.isArray(chunks) ? chunks : []).filter(
    (chunk) => chunk instanceof Uint8Array && chunk.length > 0,
  );
  const dataBytes = blocks.reduce((total, block) => total + block.length, 0);
  if (dataBytes === 0) return null;

  const wav = new Uint8Array(WAV_HEADER_BYTES + dataBytes);
  writeWavHeader(new DataView(wav.buffer), { sampleRate, channelCount, bitsPerSample, dataBytes });
  let offset = WAV_HEADER_BYTES;
  for (const block of blocks) {
    wav.set(block, offset);
    offset += block.length;
  }
  return wav;
}

interface WavFormat {
  sampleRate: number;
  channelCount: number;
  bitsPerSample: number;
  dataBytes: number;
}

export function writeWavHeader(header: DataView, format: WavFormat): void {
  const { sampleRate, channelCount, bitsPerSample, dataBytes } = format;
  const blockAlign = channelCount * Math.max(1, Math.ceil(bitsPerSample / 8));
  const writeText = (offset: number, text: string) => {
    for (let i = 0; i < text.length; i += 1) header.setUint8(offset + i, text.charCodeAt(i));
  };
  writeText(0, "RIFF");
  header.setUint32(4, 36 + dataBytes, true);
  writeText(8, "WAVEfmt ");
  header.setUint32(16, 16, true);
  header.setUint16(20, 1, true);
  header.setUint16(22, channelCount, true);
  header.setUint32(24, sampleRate, true);
  header.setUint32(28, sampleRate * blockAlign, true);
  header.setUint16(32, blockAlign, true);
  header.setUint16(34, bitsPerSample, true);
  writeText(36, "data");
  header.setUint32(40, dataBytes, true);
}
