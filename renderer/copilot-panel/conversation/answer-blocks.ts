import { lexer } from "marked";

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
