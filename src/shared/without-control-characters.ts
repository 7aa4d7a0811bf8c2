/**
 * A text that somebody else wrote may hold what a terminal takes for a key press or a command. Line
 * breaks and tabs are part of texts.
 */
export const withoutControlCharacters = (text: string): string =>
  text.replace(/(?![\t\n\r])\p{Cc}/gu, "");
