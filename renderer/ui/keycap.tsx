/*
 * Draws a `kbd` element as a keycap in one of two sizes.
 */
import { clsx } from "clsx";
import type { ReactNode } from "react";

export interface KeycapProps {
  children: ReactNode;
  size?: "default" | "compact";
}

/** One key, the way it looks on the keyboard. */
export function Keycap({ children, size = "default" }: KeycapProps) {
  // The least width equals the height, so a single letter gets a square cap, while a longer name
  // widens it and keeps its padding.
  return (
    <kbd
      className={clsx(
        "inline-flex items-center justify-center border border-b-2 bg-card font-mono font-semibold text-foreground",
        size === "compact"
          ? "h-5 min-w-5 rounded px-1 text-[11px]"
          : "h-7 min-w-7 rounded-md px-2 text-xs",
      )}
    >
      {children}
    </kbd>
  );
}
