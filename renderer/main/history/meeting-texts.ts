/*
 * Turns the stored fields of a meeting into text for display. JSON goes through `readFields`,
 * which gives an empty record for whatever isn't one, so the functions after it needn't check for
 * that. With nothing to show, the names become a sentence that says so, while the diagnostics
 * become an empty string.
 */
import type { MeetingDetail } from "../../../src/shared/history/history-records.ts";
import { formatDuration } from "../../../src/shared/history/trace-timeline.ts";
import { formatMeetingTime } from "../../../src/shared/meetings/transcript-text.ts";
import { parseJsonSafe } from "../../../src/shared/parse-json-safe.ts";
import { isRecord } from "../../../src/shared/value-kinds.ts";

function readFields(json: string | null | undefined): Record<string, unknown> {
  const value = parseJsonSafe(json);
  return isRecord(value) ? value : {};
}

/**
 * Meant for flat records: a nested object would come out as "[object Object]".
 */
const listFields = (fields: Record<string, unknown>) =>
  Object.entries(fields).map(([name, value]) => `${name}: ${value}`);

type StoredTexts = Partial<Pick<MeetingDetail, "speakerNamesJson" | "diagnosticsJson">>;

/** From a minute on as the meeting's own timer showed it: nobody counts an hour in seconds. */
export const formatMeetingDuration = (ms: number): string =>
  ms >= 60_000 ? formatMeetingTime(ms / 1000) : formatDuration(ms);

/**
 * Keeps the names and drops their keys. Whole-number keys come in ascending order, whatever the
 * order in the JSON: {"2":"Ben","1":"Ann"} gives Ann, then Ben.
 */
export const readSpeakerNames = ({ speakerNamesJson }: StoredTexts): string[] =>
  Object.values(readFields(speakerNamesJson)).map(String);

/** Who is who, a line for each speaker. */
export function buildSpeakerNamesText({ speakerNamesJson }: StoredTexts): string {
  // {"A":"Ann"} gives "A: Ann". Without fields the joined text is empty and the fallback takes its
  // place.
  return listFields(readFields(speakerNamesJson)).join("\n") || "No speaker names assigned.";
}

/** What became of what both the microphone and the computer's sound had heard. */
export function buildEchoDiagnosticsText({ diagnosticsJson }: StoredTexts): string {
  const diagnostics = readFields(diagnosticsJson);
  // Without this, a meeting with no diagnostics would get a list of zeros. The caller leaves the
  // card out for an empty text.
  if (Object.keys(diagnostics).length === 0) return "";
  const { suppressionReasons } = diagnostics;
  const reasons = listFields(isRecord(suppressionReasons) ? suppressionReasons : {});
  // A missing count reads as 0 and a missing policy as "remote_first". The reasons' heading
  // appears only if at least one reason follows.
  return [
    `Policy: ${diagnostics.policy || "remote_first"}`,
    `Suppressed mic utterances: ${diagnostics.suppressedMicCount || 0}`,
    `Suppressed output utterances: ${diagnostics.suppressedOutputCount || 0}`,
    `Kept mic utterances: ${diagnostics.keptMicCount || 0}`,
    `Evaluated mic utterances: ${diagnostics.evaluatedMicCount || 0}`,
    `System utterances: ${diagnostics.systemUtteranceCount || 0}`,
    ...(reasons.length > 0 ? ["Suppression reasons:", ...reasons] : []),
  ].join("\n");
}
