import {
  closeSync,
  constants,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeSync,
} from "node:fs";
import path from "node:path";
import { encodePcmChunksToWavBytes } from "../../shared/audio/pcm-wav.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { HistoryEntryPayload } from "../../shared/history/history-entry-payload.ts";
import type { RecordingSound } from "../../shared/history/recording-sound.ts";

const BYTES_PER_SAMPLE = 2;
/** Less than that is a slip of the key. */
const MIN_DURATION_MS = 500;

type KeptSound = Pick<HistoryEntryPayload, "audio" | "audioDurationMs">;

interface GrowingFile {
  length: number;
  /** What did not fit on the disk yet. */
  waiting: Uint8Array[];
}

/**
 * Files with the sound of what is being said, outside of the database: an hour of it is written and
 * forgotten without holding anybody up.
 */
export function createRecordingSounds(folder: string) {
  const rates = [16_000, 24_000];
  const growing = new Map<string, GrowingFile>();
  const fileOf = (requestId: string, sampleRate: number) =>
    path.join(folder, `${requestId}.${sampleRate}.pcm`);
  let hasFailed = false;

  function write(file: string, sound: GrowingFile): void {
    if (sound.length === 0) mkdirSync(folder, { recursive: true });
    const target = openSync(file, constants.O_WRONLY | constants.O_CREAT);
    try {
      for (let piece = sound.waiting[0]; piece; piece = sound.waiting[0]) {
        const written = writeSync(target, piece, 0, piece.length, sound.length);
        sound.length += written;
        if (written === piece.length) sound.waiting.shift();
        else sound.waiting[0] = piece.subarray(written);
      }
    } finally {
      closeSync(target);
    }
  }

  function readPcm(file: string): Buffer<ArrayBuffer> {
    const { waiting } = growing.get(file) ?? { waiting: [] };
    try {
      return Buffer.concat([readFileSync(file), ...waiting]);
    } catch {
      return Buffer.concat(waiting);
    }
  }

  return {
    add({ requestId, sampleRate, audio }: RecordingSound): void {
      const file = fileOf(requestId, sampleRate);
      const sound = growing.get(file) ?? { length: 0, waiting: [] };
      growing.set(file, sound);
      sound.waiting.push(audio);
      try {
        write(file, sound);
        hasFailed = false;
      } catch (error) {
        // As on a full disk, ten times a second.
        if (!hasFailed) console.warn("[history] recording sound:", errorMessage(error));
        hasFailed = true;
      }
    },

    read(requestId: string): KeptSound | null {
      for (const sampleRate of rates) {
        const pcm = readPcm(fileOf(requestId, sampleRate));
        const whole = pcm.subarray(0, pcm.length - (pcm.length % BYTES_PER_SAMPLE));
        const audioDurationMs = Math.round((whole.length / BYTES_PER_SAMPLE / sampleRate) * 1000);
        const bytes = encodePcmChunksToWavBytes([whole], { sampleRate });
        if (bytes && audioDurationMs >= MIN_DURATION_MS) {
          return { audio: { mimeType: "audio/wav", bytes }, audioDurationMs };
        }
      }
      return null;
    },

    findRequests(): string[] {
      try {
        return readdirSync(folder).map((name) => name.split(".")[0] ?? "");
      } catch {
        return [];
      }
    },

    discard(requestId: string): void {
      for (const rate of rates) {
        const file = fileOf(requestId, rate);
        growing.delete(file);
        rmSync(file, { force: true });
      }
    },
    discardAll(): void {
      growing.clear();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
