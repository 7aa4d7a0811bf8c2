/*
 * Draws a one-pixel line whose long side follows the orientation that Radix writes into a data
 * attribute. Unless the caller passes decorative as false, assistive technology ignores it.
 */
import { Separator as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

export function Separator({
  className,
  decorative = true,
  ...settings
}: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      decorative={decorative}
      className={classNames(
        "shrink-0 bg-border data-[orientation=horizontal]:h-px data-[orientation=vertical]:h-full data-[orientation=horizontal]:w-full data-[orientation=vertical]:w-px",
        className,
      )}
      {...settings}
    />
  );
}
