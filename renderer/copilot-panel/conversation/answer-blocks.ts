import { lexer } from "marked";

const NESTED_TOO_DEEP =
  /^(?:(?:[ \t]*(?:>|(?:[-+*]|\d+[.)])(?=[ \t]))){32}|[ \t]{64,}(?:[-+*]|\d+[.)])[ \t])/m;

/**
 * Some 30 lists or quotes, each inside the last. Every further one takes longer to read and to draw:
 * a few hundred hold the page up for a second with each piece that comes, and a thousand end it.
 */
export const isNestedTooDeep = (markdown: string): boolean => NESTED_TOO_DEEP.test(markdown);

/**
 * Cuts an answer into its paragraphs, lists, tables and so on. While it streams in, only the last
 * one changes, so the others need not be read and drawn again with every piece.
 */
export function splitIntoBlocks(markdown: string): string[] {
  const tokens = lexer(markdown).filter(({ type }) => type !== "space");
  // "[text][1]" finds its address in a block of its own.
  const definitions = tokens.filter(({ type }) => type === "def").map(({ raw }) => raw.trim());
  const suffix = definitions.length > 0 ? `\n\n${definitions.join("\n")}` : "";
  return tokens
    .filter(({ type }) => type !== "def")
    .map(({ raw }) => (suffix && raw.includes("[") ? raw.trimEnd() + suffix : raw));
}
