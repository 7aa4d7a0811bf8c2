import {
  endsThai,
  endsUnspaced,
  isThaiPhrase,
  startsUnspaced,
} from "../../shared/unspaced-writing.ts";
import { isRecord } from "../../shared/value-kinds.ts";
import { type CursorContext, decodeBase64Utf8 } from "../native/native-context-reader.ts";

type OutputPolishDecision =
  | "capitalize_first_word"
  | "lowercase_first_word"
  | "append_period"
  | "leading_space"
  | "trailing_space";

type OutputPolishResult = { text: string; decisions: OutputPolishDecision[] };

const ENDS_SENTENCE = /[.!?][)"'\]}\u201d\u2019]*$/u;
const CONTINUES_SENTENCE = /[\p{L}\p{N}),;:\]}"'\u2013\u2014-]$/u;
const BINDS_LEFT = /^[,.;:!?)}\]>]/;
const WORD_PREFIX = /^\s*["'([{\u201c\u2018]*/;

/** Its nouns have capitals wherever they stand. */
const GERMAN = "de";

const STRUCTURED_OR_CODE_LIKE = [
  /`/,
  /\b(?:https?:\/\/|www\.)/i,
  /(?:^|\s)(?:[A-Za-z]:\\|~\/|\.{1,2}\/)/,
  /\b[\w.-]+\.(?:js|jsx|ts|tsx|json|md|py|rs|go|java|kt|swift|css|html|yml|yaml|toml|xml)\b/i,
  /^\s{0,3}(?:#{1,6}|[-*+]|\d+[.)])\s/m,
  /[{}<>]/,
  /\b(?:const|let|var|function|return|class|import|export)\b/,
  /[A-Za-z_$][\w$]*\s*[(=]/,
  /[A-Za-z_$][\w$]*\.[A-Za-z_$]/,
];

export const isUsableContext = (context: CursorContext | null | undefined): boolean =>
  isRecord(context) && context.success !== false && context.status === "ok";

/**
 * Fits dictated text to the text around the caret: the case of its first letter, a period at its
 * end, spaces at its edges. Nothing else changes, and what looks like code keeps its letters.
 */
export function applyCursorContextOutputPolish(
  text: unknown,
  context: CursorContext | null | undefined,
  languages: readonly string[] = [],
): OutputPolishResult {
  let polished = String(text ?? "");
  const decisions: OutputPolishDecision[] = [];
  if (!polished) return { text: polished, decisions };
  if (!context || !isUsableContext(context)) throw unusableContext(context);
  const before = decodeBase64Utf8(context.beforeTextBase64);
  const after = decodeBase64Utf8(context.afterTextBase64);

  const apply = (decision: OutputPolishDecision, changed: string) => {
    if (changed === polished) return;
    polished = changed;
    decisions.push(decision);
  };
  if (endsSentence(before)) apply("capitalize_first_word", capitalizeFirstWord(polished));
  // On a new line, "Dear Robin," may stand above it, or the item before it in a list.
  else if (
    isMidSentence(before) &&
    !/\n[^\S\n]*$/.test(before) &&
    !languages.includes(GERMAN) &&
    !endsWithoutCase(before)
  ) {
    apply("lowercase_first_word", lowercaseFirstWord(polished));
  }
  if (shouldAppendPeriod(polished, before, after)) apply("append_period", `${polished}.`);
  if (shouldAddLeadingSpace(before, polished)) apply("leading_space", ` ${polished}`);
  if (shouldAddTrailingSpace(polished, after)) apply("trailing_space", `${polished} `);
  return { text: polished, decisions };
}

/** In Japanese or Thai, say: a word with a capital is a name there, and "." ends no sentence. */
const endsWithoutCase = (text: string): boolean =>
  endsUnspaced(text.trimEnd()) || endsThai(text.trimEnd());

function shouldAppendPeriod(text: string, before: string, after: string): boolean {
  const trimmed = text.trim();
  return (
    /[\p{L}\p{N})"'\]}\u201d\u2019]$/u.test(trimmed) &&
    !ENDS_SENTENCE.test(trimmed) &&
    !isStructuredOrCodeLikeText(trimmed) &&
    !endsWithoutCase(trimmed) &&
    /^(?:[A-Z]|["'\u201c\u2018]?[a-z])/.test(trimmed) &&
    !isMidSentence(before) &&
    !BINDS_LEFT.test(after.trimStart()) &&
    /^(?:\s|$)/.test(after) &&
    (trimmed.length >= 20 || countWords(trimmed) >= 4)
  );
}

function shouldAddLeadingSpace(before: string, text: string): boolean {
  if (!before || !text || /\s$/.test(before) || BINDS_LEFT.test(text)) return false;
  if (/[([{<"'`\u201c\u2018]$/.test(before)) return false;
  if (endsUnspaced(before) || isThaiPhrase(before, text)) return false;
  return (
    /[\p{L}\p{N}),.;:!?\]}\u201d\u2019]$/u.test(before) && /^[\p{L}\p{N}"'\u201c\u2018]/u.test(text)
  );
}

function shouldAddTrailingSpace(text: string, after: string): boolean {
  if (!text || /\s$/.test(text)) return false;
  if (!after) return !endsUnspaced(text);
  if (startsUnspaced(after) || isThaiPhrase(text, after)) return false;
  return /^[\p{L}\p{N}]/u.test(after);
}

function endsSentence(before: string): boolean {
  const trimmed = before.trimEnd();
  return !trimmed || ENDS_SENTENCE.test(trimmed);
}

function isMidSentence(before: string): boolean {
  return !endsSentence(before) && CONTINUES_SENTENCE.test(before.trimEnd());
}

function isStructuredOrCodeLikeText(text: string): boolean {
  return STRUCTURED_OR_CODE_LIKE.some((pattern) => pattern.test(text));
}

function capitalizeFirstWord(text: string): string {
  const start = WORD_PREFIX.exec(text)?.[0].length ?? 0;
  if (!/[a-z]/.test(text.charAt(start)) || isStructuredOrCodeLikeText(text)) return text;
  return text.slice(0, start) + text.charAt(start).toUpperCase() + text.slice(start + 1);
}

function lowercaseFirstWord(text: string): string {
  const start = WORD_PREFIX.exec(text)?.[0].length ?? 0;
  const word = /^[A-Za-z][A-Za-z']*/.exec(text.slice(start))?.[0] ?? "";
  // One capital and small letters after it: NASA, McDonald, iPhone, I and I'm keep their case.
  if (/^I\b/.test(word) || !/^[A-Z][a-z']*$/.test(word) || isStructuredOrCodeLikeText(text))
    return text;
  return text.slice(0, start) + text.charAt(start).toLowerCase() + text.slice(start + 1);
}

function countWords(text: string): number {
  return text.match(/\b[\p{L}\p{N}][\p{L}\p{N}'-]*\b/gu)?.length ?? 0;
}

function unusableContext(context: CursorContext | null | undefined): Error {
  const detail = typeof context?.error === "string" ? context.error.trim() : "";
  return Object.assign(
    new Error(`Cannot polish dictation insertion: ${detail || "Cursor context is unavailable."}`),
    { code: "CURSOR_CONTEXT_UNAVAILABLE", contextResult: context ?? null },
  );
}
