/*
 * Builds a menu on Radix that hangs on its trigger and doesn't block the page around it. Because
 * the page stays in use, the content has to tell a press on its own trigger from one elsewhere:
 * the first is left to the trigger, the second closes the menu. While the menu fades out, clicks
 * on its items are ignored.
 */
import { DropdownMenu as Primitive } from "radix-ui";
import { type ComponentProps, type ComponentPropsWithoutRef, useRef } from "react";
import { classNames } from "./class-names.ts";
import { ignoreWhileClosing } from "./ignore-while-closing.ts";
import { ANCHORED_MOTION } from "./popover.tsx";

/** Leaves the rest of the page at work: a click beside the menu closes it and does its own thing. */
export function DropdownMenu({
  modal = false,
  ...settings
}: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root modal={modal} {...settings} />;
}

export const DropdownMenuTrigger = Primitive.Trigger;

/**
 * Radix marks the current item with `data-highlighted`, for the pointer and the arrow keys alike,
 * so the look needs no hover style.
 */
const ITEM_LOOK =
  "flex cursor-default select-none items-center gap-2 rounded-md px-2 py-1.5 outline-none data-[disabled]:pointer-events-none data-[highlighted]:bg-accent data-[highlighted]:text-accent-foreground data-[disabled]:opacity-50 [&_svg]:size-4 [&_svg]:shrink-0";

/**
 * The props come without a ref, since the component needs the ref itself to find the trigger. A
 * handler for `onInteractOutside` or `onClickCapture` in `settings` replaces the one set here.
 */
export function DropdownMenuContent({
  className,
  sideOffset = 4,
  ...settings
}: ComponentPropsWithoutRef<typeof Primitive.Content>) {
  const menu = useRef<HTMLDivElement>(null);
  /**
   * The trigger opens and closes by itself. A menu that still fades out would take the press that
   * opens it again for one beside it, and close at once.
   */
  const leaveToTrigger = (event: Event) => {
    // Radix labels the menu by the id of its trigger, which makes the trigger findable from here
    // without a prop.
    const trigger = document.getElementById(menu.current?.getAttribute("aria-labelledby") ?? "");
    // Preventing the event keeps Radix from closing the menu. `contains` also covers a press on an
    // icon within the trigger.
    if (event.target instanceof Node && trigger?.contains(event.target)) event.preventDefault();
  };
  return (
    <Primitive.Portal>
      <Primitive.Content
        ref={menu}
        sideOffset={sideOffset}
        onInteractOutside={leaveToTrigger}
        onClickCapture={ignoreWhileClosing}
        className={classNames(
          "z-50 max-h-(--radix-dropdown-menu-content-available-height) min-w-40 overflow-y-auto rounded-lg border bg-popover p-1 text-popover-foreground text-sm shadow-lg outline-none",
          ANCHORED_MOTION,
          className,
        )}
        {...settings}
      />
    </Primitive.Portal>
  );
}

type DropdownMenuItemProps = ComponentProps<typeof Primitive.Item> & {
  variant?: "default" | "destructive";
};

/**
 * The destructive colours come after `ITEM_LOOK` and so win over its accent colours when
 * highlighted. Icons are muted in the default variant only; in the other they take the colour of
 * the text.
 */
export function DropdownMenuItem({
  className,
  variant = "default",
  ...settings
}: DropdownMenuItemProps) {
  return (
    <Primitive.Item
      className={classNames(
        ITEM_LOOK,
        variant === "destructive"
          ? "text-destructive data-[highlighted]:bg-destructive/10 data-[highlighted]:text-destructive"
          : "[&_svg]:text-muted-foreground",
        className,
      )}
      {...settings}
    />
  );
}

/**
 * The negative margin makes up for the menu's padding, so that the line runs from border to
 * border.
 */
export function DropdownMenuSeparator({
  className,
  ...settings
}: ComponentProps<typeof Primitive.Separator>) {
  return (
    <Primitive.Separator
      className={classNames("-mx-1 my-1 h-px bg-border", className)}
      {...settings}
    />
  );
}
