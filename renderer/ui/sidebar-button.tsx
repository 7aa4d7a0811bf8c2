/*
 * Renders a full-width navigation button whose look depends on its size and on whether it is
 * active. The same flag sets the highlight and aria-current, so what is seen and what is announced
 * agree. The remaining props come last and can replace the button type or aria-current.
 */
import { cva, type VariantProps } from "class-variance-authority";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { FOCUS_RING } from "./focus-ring.ts";

const sidebarButtonVariants = cva(
  "flex w-full items-center gap-2.5 rounded-md px-2.5 text-left text-sm transition-colors disabled:pointer-events-none disabled:opacity-50 [&_svg]:size-4 [&_svg]:shrink-0",
  {
    variants: {
      size: { default: "min-h-8 py-1.5", sm: "h-8 text-xs", lg: "min-h-11 py-2" },
      isActive: {
        true: "bg-muted font-medium text-foreground",
        false: "text-muted-foreground hover:bg-muted hover:text-foreground",
      },
    },
    defaultVariants: { size: "default", isActive: false },
  },
);

type SidebarButtonProps = ComponentProps<"button"> & VariantProps<typeof sidebarButtonVariants>;

/** One entry of a side navigation. */
export function SidebarButton({ className, size, isActive, ...settings }: SidebarButtonProps) {
  // For an inactive entry aria-current is undefined, which makes React leave the attribute out.
  return (
    <button
      type="button"
      aria-current={isActive ? "page" : undefined}
      className={classNames(sidebarButtonVariants({ size, isActive }), FOCUS_RING, className)}
      {...settings}
    />
  );
}
