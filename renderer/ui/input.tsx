/*
 * Draws a single-line text field, and exports its look and its typing settings for other fields to
 * share.
 */
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

/** What all text fields share: the look, and no corrections of what the user types. */
export const TEXT_FIELD_LOOK =
  "w-full min-w-0 rounded-md border border-input bg-card px-3 text-sm outline-none transition-colors placeholder:text-muted-foreground focus-visible:border-ring focus-visible:ring-1 focus-visible:ring-ring disabled:cursor-not-allowed disabled:opacity-50 aria-invalid:border-destructive";

/**
 * Spread before the caller's settings in `Input`, so a field that wants spell checking can still
 * turn it on.
 */
export const UNCORRECTED_TEXT = {
  spellCheck: false,
  autoCorrect: "off",
  autoCapitalize: "off",
} as const;

/**
 * The height is added here and isn't part of `TEXT_FIELD_LOOK`, which leaves others that share the
 * look to choose their own.
 */
export function Input({ className, ...settings }: ComponentProps<"input">) {
  return (
    <input
      {...UNCORRECTED_TEXT}
      className={classNames(TEXT_FIELD_LOOK, "h-9", className)}
      {...settings}
    />
  );
}
