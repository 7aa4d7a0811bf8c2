/*
 * Draws a Radix slider with a track, a filled range and one thumb. The label and value text are
 * taken out of the props and handed to the thumb, and everything else goes to the root, which
 * holds the value.
 */
import { Slider as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { FOCUS_RING } from "./focus-ring.ts";

/** The accessible name and value belong to the thumb, which is what the keyboard moves. */
export function Slider({
  className,
  "aria-label": label,
  "aria-labelledby": labelledBy,
  "aria-valuetext": valueText,
  ...settings
}: ComponentProps<typeof Primitive.Root>) {
  // Radix pairs each thumb with one entry of the value array, so this slider fits a value with a
  // single entry.
  return (
    <Primitive.Root
      className={classNames(
        "relative flex h-4 w-full touch-none select-none items-center data-[disabled]:opacity-50",
        className,
      )}
      {...settings}
    >
      <Primitive.Track className="relative h-2 w-full grow overflow-hidden rounded-full bg-secondary">
        <Primitive.Range className="absolute h-full bg-primary" />
      </Primitive.Track>
      <Primitive.Thumb
        aria-label={label}
        aria-labelledby={labelledBy}
        aria-valuetext={valueText}
        className={classNames(
          "block size-4 rounded-full border-2 border-primary bg-card shadow-xs",
          FOCUS_RING,
        )}
      />
    </Primitive.Root>
  );
}
