/*
 * Draws a Radix radio group as a grid, and its items as circles with a dot in the chosen one.
 */
import { RadioGroup as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { FOCUS_RING } from "./focus-ring.ts";

export function RadioGroup({ className, ...settings }: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root className={classNames("grid gap-2", className)} {...settings} />;
}

/**
 * An item learns from the group's context whether it is chosen, so it has to stand inside a
 * `RadioGroup`. Radix draws the indicator only then, and the circle itself looks the same either
 * way.
 */
export function RadioGroupItem({ className, ...settings }: ComponentProps<typeof Primitive.Item>) {
  return (
    <Primitive.Item
      className={classNames(
        "grid size-4 shrink-0 place-content-center rounded-full border border-primary bg-card disabled:cursor-not-allowed disabled:opacity-50",
        FOCUS_RING,
        className,
      )}
      {...settings}
    >
      <Primitive.Indicator className="size-2 rounded-full bg-primary" />
    </Primitive.Item>
  );
}
