import type { HistoryEntryDetail } from "../../../src/shared/history/history-records.ts";
import { parseTimestampMs } from "./date-labels.ts";

const URL_LIFE_MS = 1000;
const DEFAULT_AUDIO_TYPE = "audio/webm";

/** The first that the type contains decides. */
const EXTENSIONS: readonly (readonly [RegExp, string])[] = [
  [/wav/, "wav"],
  [/mpeg|mp3/, "mp3"],
  [/mp4|m4a/, "m4a"],
  [/ogg/, "ogg"],
];

/** In local time, and in an order that sorts: 20260307-090503. */
function formatAudioDownloadTimestamp(startedAt: string): string {
  const startedAtMs = parseTimestampMs(startedAt);
  if (Number.isNaN(startedAtMs)) return "audio";
  const date = new Date(startedAtMs);
  const join = (...parts: number[]) => parts.map((part) => String(part).padStart(2, "0")).join("");
  const day = join(date.getFullYear(), date.getMonth() + 1, date.getDate());
  return `${day}-${join(date.getHours(), date.getMinutes(), date.getSeconds())}`;
}

export function buildAudioDownloadFileName(
  { mode, startedAt }: { mode: string; startedAt: string },
  type: string,
): string {
  const words = mode.toLowerCase().match(/[a-z0-9]+/g) ?? ["request"];
  const extension = EXTENSIONS.find(([pattern]) => pattern.test(type.toLowerCase()))?.[1] ?? "webm";
  return `tovrin-${words.join("-")}-${formatAudioDownloadTimestamp(startedAt)}.${extension}`;
}

/** Saves a request's recording where the browser puts its downloads. */
export function downloadHistoryAudio(entry: HistoryEntryDetail): void {
  const { audioBytes, audioMimeType } = entry;
  if (!audioBytes?.length) throw new Error("Audio is not available for this request.");
  const type = audioMimeType || DEFAULT_AUDIO_TYPE;
  const address = URL.createObjectURL(new Blob([audioBytes], { type }));
  const link = document.createElement("a");
  link.href = address;
  link.download = buildAudioDownloadFileName(entry, type);
  link.rel = "noopener";
  link.click();
  setTimeout(() => URL.revokeObjectURL(address), URL_LIFE_MS);
}
