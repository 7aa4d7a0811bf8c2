const MIN_WORD_LENGTH = 3;
const TITLE_WORD_SCORE = 2;
const APP_WORD_SCORE = 3;

export function tokenize(text: unknown): string[] {
  if (typeof text !== "string") return [];
  return text
    .toLowerCase()
    .replace(/[^a-z0-9\s]/g, " ")
    .split(/\s+/)
    .filter((word) => word.length >= MIN_WORD_LENGTH);
}

/** How well a window that can be captured fits the words of a title and an application. */
export function scoreSource(
  source: { name?: string } | null | undefined,
  titleWords: readonly string[],
  appWords: readonly string[],
): number {
  const name = source?.name?.toLowerCase();
  if (!name) return 0;
  const countIn = (words: readonly string[]) => words.filter((word) => name.includes(word)).length;
  return TITLE_WORD_SCORE * countIn(titleWords) + APP_WORD_SCORE * countIn(appWords);
}
