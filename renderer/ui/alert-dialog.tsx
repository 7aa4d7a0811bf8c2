/*
 * Dresses the alert dialog of Radix in the looks shared with the ordinary dialog. `AlertDialog`
 * holds the open state, the content is drawn in a portal above its backdrop, and the cancel and
 * action buttons close it through the primitives they are wrapped in.
 */
import { AlertDialog as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { Button, type ButtonProps } from "./button.tsx";
import { classNames } from "./class-names.ts";
import {
  BACKDROP_LOOK,
  DIALOG_DESCRIPTION_LOOK,
  DIALOG_LOOK,
  DIALOG_TITLE_LOOK,
  DialogFooter,
  DialogHeader,
} from "./dialog.tsx";
import { ignoreWhileClosing } from "./ignore-while-closing.ts";
import { useReturnFocus } from "./use-return-focus.ts";

export const AlertDialog = Primitive.Root;

/** A question that is answered through its own buttons; Escape answers like "Cancel". */
export function AlertDialogContent({
  className,
  onOpenAutoFocus,
  onCloseAutoFocus,
  ...settings
}: ComponentProps<typeof Primitive.Content>) {
  // The caller's two focus handlers are taken out of `settings` and handed to the hook. What it
  // returns is spread last, so nothing in `settings` can replace it.
  const focus = useReturnFocus({ onOpenAutoFocus, onCloseAutoFocus });
  return (
    <Primitive.Portal>
      <Primitive.Overlay className={BACKDROP_LOOK} />
      <Primitive.Content
        className={classNames(DIALOG_LOOK, className)}
        onClickCapture={ignoreWhileClosing}
        {...settings}
        {...focus}
      />
    </Primitive.Portal>
  );
}

/**
 * Removes the right padding of the shared header; a caller's classes follow it.
 */
export function AlertDialogHeader({ className, ...settings }: ComponentProps<"div">) {
  return <DialogHeader className={classNames("pr-0", className)} {...settings} />;
}

export const AlertDialogFooter = DialogFooter;

export function AlertDialogTitle({
  className,
  ...settings
}: ComponentProps<typeof Primitive.Title>) {
  return <Primitive.Title className={classNames(DIALOG_TITLE_LOOK, className)} {...settings} />;
}

export function AlertDialogDescription({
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

/** Has the focus when the dialog opens. */
export function AlertDialogCancel({ variant = "outline", ...settings }: ButtonProps) {
  // `asChild` merges the primitive's behaviour into `Button`, so there is one button element and
  // not two nested ones.
  return (
    <Primitive.Cancel asChild>
      <Button variant={variant} {...settings} />
    </Primitive.Cancel>
  );
}

export function AlertDialogAction(settings: ButtonProps) {
  // The closing arrives in `Button` as an `onClick`, which `outOfUse` removes: such a button
  // neither acts nor closes the dialog.
  return (
    <Primitive.Action asChild>
      <Button {...settings} />
    </Primitive.Action>
  );
}
