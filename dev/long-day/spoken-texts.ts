import { CLOSED_MESSAGE } from "../../src/shared/history/history-entry-payload.ts";

/** A request of the long day, and what became of it. */
export interface SpokenText {
  requestId: string;
  number: number;
  /** How it was spoken, and what came in between. */
  story: string;
  isCanceled: boolean;
  /** Its answer is shown, not written. */
  isForPanel: boolean;
  /** Asked for once more, so that it stands behind what was spoken later. */
  isRetried: boolean;
  /** When the service was last asked for it once more, or 0. */
  triedAgainAtMs: number;
}

export interface StoredRequest {
  requestId: string;
  status: string;
  words: string;
  reason: string;
  audioSize: number;
}

const GOOD_ENDINGS = [
  "written",
  "shown",
  "left on the clipboard",
  "kept with a reason",
  "kept at a quit",
  "canceled",
] as const;
export type Ending =
  | (typeof GOOD_ENDINGS)[number]
  | "lost"
  | "written more than once"
  | "canceled, but written"
  | "said to be written"
  | "kept without words, sound or reason";

export const isGoodEnding = (ending: Ending): boolean =>
  (GOOD_ENDINGS as readonly Ending[]).includes(ending);

const VOICE_REQUEST = /voice-[0-9a-z]+-[0-9a-f-]{36}/;

/** Another try has an id of its own around the first one's. */
export const firstRequestId = (requestId: string): string =>
  VOICE_REQUEST.exec(requestId)?.[0] ?? requestId;

const THINGS = ["bread", "music", "water", "letters", "gardens", "windows", "paper"];

/** Each has words that the next ones don't have. */
export const sentenceOf = (number: number): string =>
  `Remark ${number} of this long day is about ${THINGS[number % THINGS.length]}.`;

/** As the local model hears it. */
export const HEARD_RULE = { pattern: "\\blengthy\\b", replace: "long", flags: "g" };
export const heardSentenceOf = (number: number): string =>
  sentenceOf(number).replace("long", "lengthy");

export const readNumbers = (text: string): number[] =>
  [...text.matchAll(/remark (\d+)/gi)].map(([, number]) => Number(number));

/** Whether nothing stands there but whole sentences, as they were said. */
export const isWordForWord = (text: string): boolean =>
  text.trim() === readNumbers(text).map(sentenceOf).join(" ");

export function findEnding(
  { requestId, number, isCanceled, isForPanel }: SpokenText,
  written: readonly number[],
  stored: readonly StoredRequest[],
  mayBeOnClipboard: boolean,
): Ending {
  const times = written.filter((other) => other === number).length;
  if (isCanceled) return times > 0 ? "canceled, but written" : "canceled";
  if (times > 0) return times === 1 ? "written" : "written more than once";
  const entry = stored.find((request) => firstRequestId(request.requestId) === requestId);
  if (!entry) return "lost";
  if (entry.status === "success") {
    if (isForPanel) return "shown";
    return mayBeOnClipboard ? "left on the clipboard" : "said to be written";
  }
  // The next start tells of it.
  if (entry.reason === CLOSED_MESSAGE) return "kept at a quit";
  const hasAnything = entry.audioSize > 0 || entry.words !== "";
  return hasAnything && entry.reason ? "kept with a reason" : "kept without words, sound or reason";
}
