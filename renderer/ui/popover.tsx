import { Popover as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

export const Popover = Primitive.Root;
export const PopoverTrigger = Primitive.Trigger;

/** How anything that hangs on an anchor comes and goes: from the side it opens on. */
export const ANCHORED_MOTION =
  "duration-150 data-[state=closed]:animate-out data-[state=delayed-open]:animate-in data-[state=open]:animate-in data-[state=closed]:fade-out-0 data-[state=delayed-open]:fade-in-0 data-[state=open]:fade-in-0 data-[side=bottom]:slide-in-from-top-1 data-[side=left]:slide-in-from-right-1 data-[side=right]:slide-in-from-left-1 data-[side=top]:slide-in-from-bottom-1";

/** What is pressed while it fades counts, unlike in a menu: nothing in it is what closed it. */
export function PopoverContent({
  className,
  align = "center",
  sideOffset = 4,
  ...settings
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        align={align}
        sideOffset={sideOffset}
        className={classNames(
          "z-50 w-72 rounded-lg border bg-popover p-4 text-popover-foreground text-sm shadow-lg outline-none",
          ANCHORED_MOTION,
          className,
        )}
        {...settings}
      />
    </Primitive.Portal>
  );
}
