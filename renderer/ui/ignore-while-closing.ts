import type { MouseEvent } from "react";

/**
 * What fades out still takes the clicks, so that the second of a double click meets nothing beneath,
 * but its buttons have done their work.
 */
export function ignoreWhileClosing(event: MouseEvent<HTMLElement>): void {
  if (event.currentTarget.dataset.state !== "closed") return;
  event.preventDefault();
  event.stopPropagation();
}
