/*
 * Draws a Radix progress bar whose filled part is scaled to the share that is done.
 */
import { Progress as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

/** A value of null means: under way, and nobody knows how far. */
export function Progress({
  className,
  value = null,
  max = 100,
  ...settings
}: ComponentProps<typeof Primitive.Root>) {
  // The share stays between 0 and 1: 30 of 120 gives 0.25, and 150 of 100 gives 1. Without a value
  // the bar is full, and the indeterminate state dims it to tell it from a finished one.
  const share = value === null ? 1 : Math.min(1, Math.max(0, value / max));
  return (
    <Primitive.Root
      value={value}
      max={max}
      className={classNames(
        "relative h-2 w-full overflow-hidden rounded-full bg-secondary",
        className,
      )}
      {...settings}
    >
      <Primitive.Indicator
        className="h-full w-full origin-left rounded-full bg-primary transition-transform data-[state=indeterminate]:opacity-40"
        style={{ transform: `scaleX(${share})` }}
      />
    </Primitive.Root>
  );
}
