import { type Pcm16Chunk, WAV_HEADER_BYTES } from "../../../src/shared/audio/pcm-wav.ts";
import type { BinaryAttachment } from "../../../src/shared/history/history-entry-payload.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { encodeOggOpusInPage } from "./page-opus-encoder.ts";
import { readWavSampleRate } from "./wav-sample-rate.ts";

const PIECE_BYTES = 65_536;

/** A recording that is uploaded again, after a failure, is not encoded again. */
const encodings = new WeakMap<Blob, Promise<BinaryAttachment | null>>();

export interface OggOpusEncoder {
  write(audio: Pcm16Chunk): void;
  /** The file; null when the encoder failed. */
  finish(): Promise<BinaryAttachment | null>;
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
        // Sent at once: messages keep their order, and the user waits.
        const finished = finishCloudOpus({ sessionId });
        finished.catch(() => {});
        if ((await Promise.all(steps)).includes(false)) throw new Error("The encoder stopped.");
        const { audio } = await finished;
        return audio ? { mimeType: "audio/ogg", bytes: new Uint8Array(audio) } : null;
      } catch {
        cancel();
        return null;
      }
    },
    cancel,
  };
}

async function encode(wav: Blob): Promise<BinaryAttachment | null> {
  const bytes = new Uint8Array(await wav.arrayBuffer());
  const sampleRate = readWavSampleRate(bytes);
  if (!sampleRate) return null;
  const encoder = startOggOpusEncoder(sampleRate);
  for (let offset = WAV_HEADER_BYTES; offset < bytes.length; offset += PIECE_BYTES) {
    encoder.write(bytes.slice(offset, offset + PIECE_BYTES));
  }
  return encoder.finish();
}

/** Takes over what was encoded while the user spoke. */
export function noteOggOpus(wav: Blob, encoded: Promise<BinaryAttachment | null>): void {
  encodings.set(wav, encoded);
}

/** A tenth of the size of the WAV; null when that cannot be had, and the WAV goes as it is. */
export async function encodeWavAsOggOpus(wav: Blob): Promise<BinaryAttachment | null> {
  if (!wav.type.includes("wav")) return null;
  const known = await encodings.get(wav);
  if (known) return known;
  // The controller may have no encoder, and takes a page's away for whatever else begins to encode.
  const encoding = encode(wav).then((file) => file ?? encodeOggOpusInPage(wav));
  encodings.set(wav, encoding);
  return encoding;
}
