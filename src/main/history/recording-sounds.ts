import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { encodePcmChunksToWavBytes } from "../../shared/audio/pcm-wav.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { HistoryEntryPayload } from "../../shared/history/history-entry-payload.ts";
import type { RecordingSound } from "../../shared/history/recording-sound.ts";

const BYTES_PER_SAMPLE = 2;
/** Less than that is a slip of the key. */
const MIN_DURATION_MS = 500;

type KeptSound = Pick<HistoryEntryPayload, "audio" | "audioDurationMs">;

/**
 * Files with the sound of what is being said, outside of the database: an hour of it is written and
 * forgotten without holding anybody up.
 */
export function createRecordingSounds(folder: string) {
  const rates = [16_000, 24_000];
  const fileOf = (requestId: string, sampleRate: number) =>
    path.join(folder, `${requestId}.${sampleRate}.pcm`);
  let hasFailed = false;

  return {
    add({ requestId, sampleRate, audio }: RecordingSound): void {
      const file = fileOf(requestId, sampleRate);
      try {
        mkdirSync(folder, { recursive: true });
        appendFileSync(file, audio);
        hasFailed = false;
      } catch (error) {
        // As on a full disk, ten times a second.
        if (!hasFailed) console.warn("[history] recording sound:", errorMessage(error));
        hasFailed = true;
      }
    },

    read(requestId: string): KeptSound | null {
      for (const sampleRate of rates) {
        try {
          const pcm = new Uint8Array(readFileSync(fileOf(requestId, sampleRate)));
          const whole = pcm.subarray(0, pcm.length - (pcm.length % BYTES_PER_SAMPLE));
          const audioDurationMs = Math.round((whole.length / BYTES_PER_SAMPLE / sampleRate) * 1000);
          const bytes = encodePcmChunksToWavBytes([whole], { sampleRate });
          if (bytes && audioDurationMs >= MIN_DURATION_MS) {
            return { audio: { mimeType: "audio/wav", bytes }, audioDurationMs };
          }
        } catch {
          // It was recorded at the other rate, or there is nothing.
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
      for (const rate of rates) rmSync(fileOf(requestId, rate), { force: true });
    },
    discardAll: () => rmSync(folder, { recursive: true, force: true }),
  };
}
