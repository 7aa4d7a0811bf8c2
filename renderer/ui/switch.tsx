/*
 * Draws a Radix switch whose colour and thumb position follow the checked state that Radix keeps
 * in data attributes.
 */
import { Switch as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { FOCUS_RING } from "./focus-ring.ts";

export function Switch({ className, ...settings }: ComponentProps<typeof Primitive.Root>) {
  // The track is 2.25rem wide with 0.125rem padding at each end, which leaves 2rem: the 1rem thumb
  // and its 1rem shift.
  return (
    <Primitive.Root
      className={classNames(
        `${FOCUS_RING} inline-flex h-5 w-9 shrink-0 items-center rounded-full bg-control p-0.5 transition-colors disabled:cursor-not-allowed disabled:opacity-50 aria-disabled:cursor-not-allowed aria-disabled:opacity-50 data-[state=checked]:bg-primary`,
        className,
      )}
      {...settings}
    >
      <Primitive.Thumb className="size-4 rounded-full bg-background shadow-xs transition-transform data-[state=checked]:translate-x-4" />
    </Primitive.Root>
  );
}
