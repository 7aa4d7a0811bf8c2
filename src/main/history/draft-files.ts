import {
  closeSync,
  constants,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import path from "node:path";
import { errorMessage } from "../../shared/errors/error-message.ts";
import {
  buildHistoryEntryPayload,
  type HistoryEntryPayload,
} from "../../shared/history/history-entry-payload.ts";
import { isRequestId, type RecordingSound } from "../../shared/history/recording-sound.ts";
import { getDurationMs, type SoundFile } from "./kept-sound.ts";

/** Less than that is a slip of the key. */
const MIN_DURATION_MS = 500;

interface GrowingFile {
  length: number;
  /** What did not fit on the disk yet. */
  waiting: Uint8Array[];
}

/**
 * Words and sound of what is being said, in files outside of the database: they are written without
 * holding anybody up, and forgotten at once and for good. A database keeps in its log what it deletes.
 */
export function createDraftFiles(folder: string) {
  const rates = [16_000, 24_000];
  const growing = new Map<string, GrowingFile>();
  const wordsOf = (requestId: string) => fileOf(requestId, "json");
  const soundOf = (requestId: string, sampleRate: number) => fileOf(requestId, `${sampleRate}.pcm`);
  let hasFailed = false;

  function fileOf(requestId: string, ending: string): string {
    if (!isRequestId(requestId)) throw new Error("This can't be the id of a request.");
    return path.join(folder, `${requestId}.${ending}`);
  }

  function writeSound(file: string, sound: GrowingFile): void {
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

  /** The disk may have had no room for the last of it. */
  function finishSound(file: string): void {
    const sound = growing.get(file);
    if (sound?.waiting.length) writeSound(file, sound);
  }

  function findSound(requestId: string): SoundFile | null {
    for (const sampleRate of rates) {
      const file = soundOf(requestId, sampleRate);
      finishSound(file);
      const byteLength = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
      const sound = { file, sampleRate, byteLength };
      if (getDurationMs(sound) >= MIN_DURATION_MS) return sound;
    }
    return null;
  }

  function discardSound(requestId: string): void {
    for (const rate of rates) {
      const file = soundOf(requestId, rate);
      growing.delete(file);
      rmSync(file, { force: true });
    }
  }

  function discardWords(requestId: string): void {
    for (const end of ["", ".new"]) rmSync(wordsOf(requestId) + end, { force: true });
  }

  return {
    /** Whoever is killed meanwhile leaves the old words or the new ones. */
    saveWords(requestId: string, entry: HistoryEntryPayload): void {
      mkdirSync(folder, { recursive: true });
      const file = wordsOf(requestId);
      writeFileSync(`${file}.new`, JSON.stringify(entry));
      renameSync(`${file}.new`, file);
    },

    readWords(requestId: string): HistoryEntryPayload | null {
      try {
        return buildHistoryEntryPayload(JSON.parse(readFileSync(wordsOf(requestId), "utf8")));
      } catch {
        return null;
      }
    },

    addSound({ requestId, sampleRate, audio }: RecordingSound): void {
      const file = soundOf(requestId, sampleRate);
      const sound = growing.get(file) ?? { length: 0, waiting: [] };
      growing.set(file, sound);
      sound.waiting.push(audio);
      try {
        writeSound(file, sound);
        hasFailed = false;
      } catch (error) {
        // As on a full disk, ten times a second.
        if (!hasFailed) console.warn("[history] recording sound:", errorMessage(error));
        hasFailed = true;
      }
    },

    findSound,

    findRequests(): string[] {
      try {
        const requestIds = readdirSync(folder).map((name) => name.split(".")[0]);
        return [...new Set(requestIds.filter(isRequestId))];
      } catch {
        return [];
      }
    },

    discard(requestId: string): void {
      discardWords(requestId);
      discardSound(requestId);
    },
    discardWords,
    discardSound,
  };
}
