/** What the service hands out: three parts joined by ".", the last one a signature. */
const TOKEN = /[\w-]{4,}\.[\w-]{20,}\.[\w-]{43}/;
const EMAIL_ADDRESS = /[\w.+-]+@[\w-]+\.[a-z]{2,}/i;
/** So many words in a row are no accident. */
const TELLING_WORDS = 3;

const phrases = new Set<string>();

/** Apostrophes part words here: a printed record has them around its texts. */
const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

/** Names, spoken sentences, window titles: no run of the application may print them from now on. */
export function keepOutOfLogs(text: string): void {
  const words = wordsOf(text);
  const length = Math.min(words.length, TELLING_WORDS);
  for (let start = 0; start + length <= words.length && length > 0; start += 1) {
    phrases.add(` ${words.slice(start, start + length).join(" ")} `);
  }
}

export function findLeaks(lines: readonly string[]): string[] {
  return lines.filter((line) => {
    if (TOKEN.test(line) || EMAIL_ADDRESS.test(line)) return true;
    const words = ` ${wordsOf(line).join(" ")} `;
    return [...phrases].some((phrase) => words.includes(phrase));
  });
}
