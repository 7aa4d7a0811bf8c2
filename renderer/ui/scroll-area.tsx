/*
 * Puts the children in a scrolling Radix viewport with one vertical scrollbar. The caller's class
 * and other props go to the root, which clips, while the viewport inside takes the focus ring and
 * inherits the root's rounding.
 */
import { ScrollArea as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { FOCUS_RING } from "./focus-ring.ts";

export function ScrollArea({
  className,
  children,
  ...settings
}: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root className={classNames("relative overflow-hidden", className)} {...settings}>
      <Primitive.Viewport className={classNames("size-full rounded-[inherit]", FOCUS_RING)}>
        {children}
      </Primitive.Viewport>
      <Primitive.Scrollbar
        orientation="vertical"
        className="flex w-2.5 touch-none select-none p-0.5"
      >
        <Primitive.Thumb className="flex-1 rounded-full bg-control" />
      </Primitive.Scrollbar>
    </Primitive.Root>
  );
}
