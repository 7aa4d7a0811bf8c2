import type { Pcm16Chunk } from "../../../src/shared/audio/pcm-wav.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";

const WAV_HEADER_BYTES = 44;
const PIECE_BYTES = 65_536;
const SAMPLE_RATES: readonly number[] = [16_000, 24_000];

/** A recording that is uploaded again, after a failure, is not encoded again. */
const encodings = new WeakMap<Blob, Promise<Blob | null>>();

/** The sample rate of 16-bit mono PCM; 0 for anything else. */
function readSampleRate(header: DataView): number {
  const isWav =
    header.byteLength === WAV_HEADER_BYTES &&
    header.getUint32(0) === 0x52494646 &&
    header.getUint32(36) === 0x64617461;
  const isMonoPcm16 =
    isWav &&
    header.getUint16(20, true) === 1 &&
    header.getUint16(22, true) === 1 &&
    header.getUint16(34, true) === 16;
  const sampleRate = isMonoPcm16 ? header.getUint32(24, true) : 0;
  return SAMPLE_RATES.includes(sampleRate) ? sampleRate : 0;
}

export interface OggOpusEncoder {
  write(audio: Pcm16Chunk): void;
  /** The file; null when the encoder failed. */
  finish(): Promise<Blob | null>;
  cancel(): void;
}

export function startOggOpusEncoder(sampleRate: number): OggOpusEncoder {
  const sessionId = crypto.randomUUID();
  const { startCloudOpus, writeCloudOpus, finishCloudOpus, cancelCloudOpus } = bridge();
  const steps: Promise<boolean>[] = [];
  const take = (step: Promise<{ success: boolean }>) => {
    steps.push(step.then(({ success }) => success).catch(() => false));
  };
  const cancel = () => void cancelCloudOpus({ sessionId }).catch(() => {});
  take(startCloudOpus({ sessionId, sampleRate }));
  return {
    write: (audio) => take(writeCloudOpus({ sessionId, audio })),
    async finish() {
      try {
        if ((await Promise.all(steps)).includes(false)) throw new Error("The encoder stopped.");
        const { audio } = await finishCloudOpus({ sessionId });
        return audio ? new Blob([new Uint8Array(audio)], { type: "audio/ogg" }) : null;
      } catch {
        cancel();
        return null;
      }
    },
    cancel,
  };
}

async function encode(wav: Blob): Promise<Blob | null> {
  const bytes = new Uint8Array(await wav.arrayBuffer());
  const header = bytes.slice(0, WAV_HEADER_BYTES);
  const sampleRate = readSampleRate(new DataView(header.buffer));
  if (!sampleRate) return null;
  const encoder = startOggOpusEncoder(sampleRate);
  for (let offset = WAV_HEADER_BYTES; offset < bytes.length; offset += PIECE_BYTES) {
    encoder.write(bytes.slice(offset, offset + PIECE_BYTES));
  }
  return encoder.finish();
}

/** Takes over what was encoded while the user spoke. */
export function noteOggOpus(wav: Blob, encoded: Promise<Blob | null>): void {
  encodings.set(wav, encoded);
}

/** A tenth of the size of the WAV; null when that cannot be had, and the WAV goes as it is. */
export async function encodeWavAsOggOpus(wav: Blob): Promise<Blob | null> {
  if (!wav.type.includes("wav")) return null;
  const known = await encodings.get(wav);
  if (known) return known;
  // A page has one encoder, and whatever else begins to encode takes it away.
  const encoding = encode(wav).then((file) => file ?? encode(wav));
  encodings.set(wav, encoding);
  return encoding;
}
