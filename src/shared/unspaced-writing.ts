// Ranges, as text: some stand beside the users' own patterns, which don't bear the flag "u".

/** Chinese and Japanese, with their marks: no spaces between words, nor between sentences. */
const CHINESE_JAPANESE = "\\u3001-\\u312f\\u3400-\\u9fff\\uf900-\\ufaff\\uff01-\\uff9f";
/** Thai, Lao, Burmese and Khmer: a space stands where others have a comma or a period. */
const THAI = "\\u0e01-\\u0eff\\u1000-\\u109f\\u1780-\\u17ff";
const UNSPACED = `[${CHINESE_JAPANESE}${THAI}]`;

/** The Japanese letters for foreign words, each of which is one run of them. */
export const KATAKANA = "\\u30a1-\\u30fa\\u30fc-\\u30ff\\uff66-\\uff9f";
const OTHER = `(?![${KATAKANA}])${UNSPACED}`;
/** Vowels and marks that are written behind their letter, and before it. */
const BEHIND =
  "\\u0e30-\\u0e3a\\u0e45-\\u0e4e\\u0eb0-\\u0ebc\\u0ec6-\\u0ece\\u102b-\\u103e\\u17b4-\\u17d3\\u3099\\u309a";
const BEFORE = "\\u0e40-\\u0e44\\u0ec0-\\u0ec4\\u1039\\u17d2";
/** A pattern for where a word may end: nothing tells where it does, but a syllable is never cut. */
export const UNSPACED_EDGE = `(?![${BEHIND}])(?<![${BEFORE}])(?:(?<=${OTHER})|(?=${OTHER}))`;

// "私はiPhone", "第3" and "「はい」" end in Japanese; "He said 会議." is English.
const UNSPACED_END = new RegExp(`[${CHINESE_JAPANESE}][^\\s.!?]*$`);
const UNSPACED_START = new RegExp(`^["'“‘…—]*[${CHINESE_JAPANESE}]`);
const THAI_START = new RegExp(`^[${THAI}]`);
/** Of the foreign word behind the last Japanese one. In a whole text, the pattern would take seconds. */
const LONGEST_END = 40;

export const endsUnspaced = (text: string): boolean => UNSPACED_END.test(text.slice(-LONGEST_END));
export const startsUnspaced = (text: string): boolean => UNSPACED_START.test(text);

const ANY_UNSPACED = new RegExp(UNSPACED);
/** Made when it is first needed: that takes 10 ms, which every start would wait for. */
let words: Intl.Segmenter | null = null;

export function countWords(text: string): number {
  // Ten times as fast, which counts for years of dictations.
  if (!ANY_UNSPACED.test(text)) return text.match(/\S+/g)?.length ?? 0;
  words ??= new Intl.Segmenter("en", { granularity: "word" });
  let count = 0;
  for (const { isWordLike } of words.segment(text)) if (isWordLike) count += 1;
  return count;
}

export const startsThai = (text: string): boolean => THAI_START.test(text);
export const endsThai = (text: string): boolean => startsThai(text.slice(-1));

/** One goes on where the other one ends, if no space says otherwise. */
export const isThaiPhrase = (before: string, after: string): boolean =>
  endsThai(before) && startsThai(after);

/** Two that were said one after the other. */
export const joinTexts = (before: string, after: string): string =>
  `${before}${/\s$/.test(before) || endsUnspaced(before) ? "" : " "}${after}`;
