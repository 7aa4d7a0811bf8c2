/** Whatever was thrown, as a text. Chromium refuses an unplugged microphone with a name alone. */
export function errorMessage(error: unknown): string {
  return (error instanceof Error && error.message) || String(error);
}
