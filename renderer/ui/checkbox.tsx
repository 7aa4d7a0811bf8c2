/*
 * Draws a Radix checkbox as a bordered square that fills when checked, with a smaller square as
 * its mark.
 */
import { Checkbox as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { FOCUS_RING } from "./focus-ring.ts";

/**
 * `className` is taken out and merged last, so a caller's class wins over the look it contradicts
 * without replacing the rest.
 */
export function Checkbox({ className, ...settings }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      className={classNames(
        "grid size-4 shrink-0 place-content-center rounded-[4px] border border-control bg-card transition-colors disabled:cursor-not-allowed disabled:opacity-50 data-[state=checked]:border-primary data-[state=checked]:bg-primary",
        FOCUS_RING,
        className,
      )}
      {...settings}
    >
      <Primitive.Indicator className="size-1.5 rounded-[2px] bg-primary-foreground" />
    </Primitive.Root>
  );
}
