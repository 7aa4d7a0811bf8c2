/** A text without the blanks around it; anything that is no text is none. */
export function trimmed(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
