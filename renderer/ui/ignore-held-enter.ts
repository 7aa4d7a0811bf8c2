/**
 * A key that is held too long repeats. Each repetition would press a button again: a meeting that was
 * ended would start anew, and a microphone that was switched off be open.
 */
export function ignoreHeldEnter(): void {
  const ignore = (event: KeyboardEvent) => {
    const isTyping = event.target instanceof HTMLTextAreaElement;
    if (event.repeat && event.key === "Enter" && !isTyping) event.preventDefault();
  };
  addEventListener("keydown", ignore, true);
}
