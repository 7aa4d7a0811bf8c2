const EDGE = "\\b";

/** What the replace rules take as a pattern. */
export function isPattern(text: string): boolean {
  try {
    return Boolean(new RegExp(text));
  } catch {
    return false;
  }
}

/** Whether a "|" stands outside of every group, escape and class. */
function hasOpenAlternatives(source: string): boolean {
  let outside = source.replace(/\\.|\[(?:\\.|[^\]])*\]/gs, "");
  for (let before = ""; before !== outside; ) {
    before = outside;
    outside = outside.replace(/\([^()]*\)/g, "");
  }
  return outside.includes("|");
}

/** Alternatives are grouped: otherwise each edge would hold for one of them alone. */
export function matchWholeWords(source: string): string {
  return EDGE + (hasOpenAlternatives(source) ? `(?:${source})` : source) + EDGE;
}

/** What stands between the edges of a pattern for whole words; null for any other pattern. */
export function readWholeWords(pattern: string): string | null {
  const isWhole =
    pattern.length > 2 * EDGE.length && pattern.startsWith(EDGE) && pattern.endsWith(EDGE);
  if (!isWhole) return null;
  const source = pattern.slice(EDGE.length, -EDGE.length);
  const grouped = /^\(\?:(.*)\)$/s.exec(source)?.[1] ?? "";
  const isOurGroup = isPattern(grouped) && matchWholeWords(grouped) === pattern;
  return isOurGroup ? grouped : source;
}
