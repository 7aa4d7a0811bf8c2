/*
 * A small rounded label that keeps to one line and to the width of its content; the variant picks
 * its colours.
 */
import { cva, type VariantProps } from "class-variance-authority";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

/**
 * An icon inside is sized from here, so callers need not give it a size.
 */
const badgeVariants = cva(
  "inline-flex w-fit shrink-0 items-center gap-1 whitespace-nowrap rounded-full px-2 py-0.5 font-medium text-xs [&_svg]:size-3",
  {
    variants: {
      variant: {
        default: "bg-primary text-primary-foreground",
        secondary: "bg-secondary text-secondary-foreground",
        outline: "border",
        destructive: "bg-destructive text-destructive-foreground",
      },
    },
    defaultVariants: { variant: "default" },
  },
);

type BadgeProps = ComponentProps<"span"> & VariantProps<typeof badgeVariants>;

/**
 * `variant` is taken out so that it does not reach the span as an attribute.
 */
export function Badge({ className, variant, ...settings }: BadgeProps) {
  return <span className={classNames(badgeVariants({ variant }), className)} {...settings} />;
}
