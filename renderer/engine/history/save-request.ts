import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import {
  type BinaryAttachment,
  buildHistoryEntryPayload,
  type HistoryEntryInput,
} from "../../../src/shared/history/history-entry-payload.ts";
import { isFiniteNumber } from "../../../src/shared/value-kinds.ts";
import { state } from "../state/runtime-state.ts";
import { persistHistoryEntryInBackground, persistWaitingHistoryEntries } from "./persist-entry.ts";

/** What a recorder knows of a finished request. */
interface FinishedRequest extends HistoryEntryInput {
  startedAtMs?: number | null;
  completedAtMs?: number | null;
  rawText?: string;
  llmInputText?: string;
  cleanedText?: string;
}

function readAudioDurationMs(value: unknown): number | null {
  const duration = value === undefined ? Number.NaN : Number(value);
  return Number.isFinite(duration) ? Math.max(0, Math.round(duration)) : null;
}

/** Their sound is still being read. */
const beginning = new Set<Promise<void>>();

function save(request: FinishedRequest): void {
  const privacy = state.config?.app?.privacy;
  const startedAtMs = isFiniteNumber(request.startedAtMs) ? request.startedAtMs : Date.now();
  const completedAtMs = isFiniteNumber(request.completedAtMs) ? request.completedAtMs : Date.now();
  const keepsScreenshot = privacy?.persistScreenshots !== false;
  const entry = buildHistoryEntryPayload({
    ...request,
    startedAt: new Date(startedAtMs).toISOString(),
    completedAt: new Date(completedAtMs).toISOString(),
    durationMs: Math.max(0, completedAtMs - startedAtMs),
    audioDurationMs: readAudioDurationMs(request.audioDurationMs) ?? undefined,
    originalText:
      typeof request.originalText === "string"
        ? request.originalText
        : request.rawText || request.llmInputText || request.cleanedText || "",
    audio: privacy?.persistAudio === false ? null : request.audio,
    screenshot: keepsScreenshot ? request.screenshot : null,
    screenshotDataUrl: keepsScreenshot ? request.screenshotDataUrl : null,
  });
  persistHistoryEntryInBackground(entry);
}

/** The saving goes on by itself and never fails the request. */
export function persistVoiceSessionHistoryEntryInBackground(
  request: Omit<FinishedRequest, "audio">,
  audio: Promise<BinaryAttachment | null>,
): void {
  const start = audio
    .then((sound) => save({ ...request, audio: sound }))
    .catch((failure) => console.warn("Failed to build a history entry.", errorMessage(failure)))
    .finally(() => beginning.delete(start));
  beginning.add(start);
}

/** Settles when the saving of each finished request has been tried. */
export async function untilRequestsAreSaved(): Promise<void> {
  await Promise.all(beginning);
  await persistWaitingHistoryEntries();
}
