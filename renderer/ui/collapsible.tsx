/*
 * Hands on Radix's collapsible as it is, and adds to its content the animations for opening and
 * closing.
 */
import { Collapsible as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

export const Collapsible = Primitive.Root;
export const CollapsibleTrigger = Primitive.Trigger;

export function CollapsibleContent({
  className,
  ...settings
}: ComponentProps<typeof Primitive.Content>) {
  // Radix keeps `data-state` on the content, which picks the animation; `overflow-hidden` cuts off
  // what doesn't fit meanwhile.
  return (
    <Primitive.Content
      className={classNames(
        "overflow-hidden data-[state=closed]:animate-collapsible-up data-[state=open]:animate-collapsible-down",
        className,
      )}
      {...settings}
    />
  );
}
