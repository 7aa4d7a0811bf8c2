/*
 * Builds the parts of a modal dialog on Radix: a backdrop, a centred box with a close control, and
 * the header, footer, title and description to put inside. The content brings its own portal and
 * backdrop, so a caller only places it within `Dialog`. Closing first sets `data-state` to closed,
 * which starts the fade; until that ends the box is still there, and clicks in it are ignored. The
 * looks are exported as constants, so that other components can share them.
 */
import { X } from "lucide-react";
import { Dialog as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { FOCUS_RING } from "./focus-ring.ts";
import { ignoreWhileClosing } from "./ignore-while-closing.ts";
import { useReturnFocus } from "./use-return-focus.ts";

export const Dialog = Primitive.Root;

/**
 * One layer below the box, which has z-50, so that the backdrop covers the page but not the
 * dialog.
 */
export const BACKDROP_LOOK =
  "fixed inset-0 z-40 bg-black/45 duration-150 data-[state=closed]:animate-out data-[state=open]:animate-in data-[state=closed]:fade-out-0 data-[state=open]:fade-in-0";

export const DIALOG_LOOK =
  "fixed top-1/2 left-1/2 z-50 grid max-h-full w-[calc(100%-2rem)] max-w-lg -translate-x-1/2 -translate-y-1/2 gap-5 overflow-y-auto rounded-xl border bg-popover p-6 text-popover-foreground shadow-xl outline-none duration-150 data-[state=closed]:animate-out data-[state=open]:animate-in data-[state=closed]:fade-out-0 data-[state=open]:fade-in-0 data-[state=closed]:zoom-out-95 data-[state=open]:zoom-in-95";

/** The control in the top right corner of dialogs and sheets. */
export function CornerClose() {
  // Radix finds what to close through its context, so this has to stand inside a Radix dialog
  // root.
  return (
    <Primitive.Close
      aria-label="Close"
      title="Close"
      className={classNames(
        "absolute top-4 right-4 grid size-8 place-content-center rounded-md text-muted-foreground transition-colors hover:bg-accent hover:text-accent-foreground",
        FOCUS_RING,
      )}
    >
      <X className="size-4" />
    </Primitive.Close>
  );
}

export function DialogContent({
  className,
  children,
  onOpenAutoFocus,
  onCloseAutoFocus,
  ...settings
}: ComponentProps<typeof Primitive.Content>) {
  // The caller's two focus handlers go through the hook rather than straight to Radix. What it
  // returns is spread last, so nothing in `settings` can take its place.
  const focus = useReturnFocus({ onOpenAutoFocus, onCloseAutoFocus });
  return (
    <Primitive.Portal>
      <Primitive.Overlay className={BACKDROP_LOOK} />
      <Primitive.Content
        className={classNames(DIALOG_LOOK, className)}
        onClickCapture={ignoreWhileClosing}
        {...settings}
        {...focus}
      >
        {children}
        <CornerClose />
      </Primitive.Content>
    </Primitive.Portal>
  );
}

export const DIALOG_TITLE_LOOK = "font-semibold text-lg leading-snug";
export const DIALOG_DESCRIPTION_LOOK = "text-muted-foreground text-sm leading-relaxed";

/**
 * The padding keeps a long title clear of the close control, which reaches 3rem in from the edge:
 * 1.5rem of that is the box's own padding, and 2rem here covers the other 1.5rem.
 */
export function DialogHeader({ className, ...settings }: ComponentProps<"div">) {
  return <div className={classNames("grid gap-2 pr-8", className)} {...settings} />;
}

/**
 * In a narrow window the buttons are stacked in reverse, so the last one, usually the one that
 * goes ahead, is on top. From 400px on they stand in a row at the right, in their written order.
 */
export function DialogFooter({ className, ...settings }: ComponentProps<"div">) {
  return (
    <div
      className={classNames(
        "flex flex-col-reverse gap-2 min-[400px]:flex-row min-[400px]:justify-end",
        className,
      )}
      {...settings}
    />
  );
}

export function DialogTitle({ className, ...settings }: ComponentProps<typeof Primitive.Title>) {
  return <Primitive.Title className={classNames(DIALOG_TITLE_LOOK, className)} {...settings} />;
}

export function DialogDescription({
  className,
  ...settings
}: ComponentProps<typeof Primitive.Description>) {
  return (
    <Primitive.Description
      className={classNames(DIALOG_DESCRIPTION_LOOK, className)}
      {...settings}
    />
  );
}
