/*
 * Builds a panel on the Radix dialog that slides in from one edge of the window. Header, title,
 * description, backdrop and close button are those of the plain dialog. The chosen side sets
 * position, border and motion, while the focus handlers pass through useReturnFocus before they
 * reach Radix.
 */
import { cva, type VariantProps } from "class-variance-authority";
import { Dialog as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { BACKDROP_LOOK, CornerClose } from "./dialog.tsx";
import { ignoreWhileClosing } from "./ignore-while-closing.ts";
import { useReturnFocus } from "./use-return-focus.ts";

export const Sheet = Primitive.Root;
export {
  DialogDescription as SheetDescription,
  DialogHeader as SheetHeader,
  DialogTitle as SheetTitle,
} from "./dialog.tsx";

/**
 * Each side pins the panel to three edges of the window and puts the border on the fourth, the one
 * that faces the page.
 */
const sheetVariants = cva(
  "fixed z-50 flex flex-col gap-5 overflow-y-auto bg-popover p-6 text-popover-foreground shadow-xl outline-none duration-200 data-[state=closed]:animate-out data-[state=open]:animate-in",
  {
    variants: {
      side: {
        right:
          "inset-y-0 right-0 w-3/4 max-w-sm border-l data-[state=closed]:slide-out-to-right data-[state=open]:slide-in-from-right",
        left: "inset-y-0 left-0 w-3/4 max-w-sm border-r data-[state=closed]:slide-out-to-left data-[state=open]:slide-in-from-left",
        top: "inset-x-0 top-0 border-b data-[state=closed]:slide-out-to-top data-[state=open]:slide-in-from-top",
        bottom:
          "inset-x-0 bottom-0 border-t data-[state=closed]:slide-out-to-bottom data-[state=open]:slide-in-from-bottom",
      },
    },
    defaultVariants: { side: "right" },
  },
);

type SheetContentProps = ComponentProps<typeof Primitive.Content> &
  VariantProps<typeof sheetVariants>;

export function SheetContent({
  className,
  side,
  children,
  onOpenAutoFocus,
  onCloseAutoFocus,
  ...settings
}: SheetContentProps) {
  // Both handlers are taken out of the settings because the hook wraps them. Its result is spread
  // last, so nothing in the settings can displace the wrapped ones.
  const focus = useReturnFocus({ onOpenAutoFocus, onCloseAutoFocus });
  return (
    <Primitive.Portal>
      <Primitive.Overlay className={BACKDROP_LOOK} />
      <Primitive.Content
        className={classNames(sheetVariants({ side }), className)}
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
