/*
 * The button that the other components build on: it joins the look of a variant and a size with
 * the caller's classes, and renders a button element or, with `asChild`, the caller's own element.
 */
import { cva, type VariantProps } from "class-variance-authority";
import { Slot } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { FOCUS_RING } from "./focus-ring.ts";

const buttonVariants = cva(
  `${FOCUS_RING} inline-flex items-center justify-center gap-2 rounded-md font-medium whitespace-nowrap transition-colors disabled:pointer-events-none disabled:opacity-50 aria-disabled:pointer-events-none aria-disabled:opacity-50 [&_svg]:pointer-events-none [&_svg]:shrink-0`,
  {
    variants: {
      variant: {
        default: "bg-primary text-primary-foreground hover:bg-primary/90",
        secondary: "bg-secondary text-secondary-foreground hover:bg-secondary/80",
        ghost: "hover:bg-accent hover:text-accent-foreground",
        outline: "border border-border bg-background hover:bg-accent hover:text-accent-foreground",
        destructive: "bg-destructive text-destructive-foreground hover:bg-destructive/90",
        link: "text-primary underline-offset-4 hover:underline",
      },
      size: {
        default: "h-9 px-4 text-sm",
        sm: "h-8 px-3 text-xs",
        lg: "h-10 px-8 text-sm",
        icon: "size-9",
      },
    },
    defaultVariants: { variant: "default", size: "default" },
  },
);

export type ButtonProps = ComponentProps<"button"> &
  VariantProps<typeof buttonVariants> & {
    /**
     * Gives the look and the props to the single child, for example a link, instead of drawing a
     * button.
     */
    asChild?: boolean;
    /** For a while, or after its own press: `disabled` would take the keyboard's focus away. */
    outOfUse?: boolean | undefined;
  };

/** Sends a form only when it says so: a button's own default would send whatever form it stands in. */
export function Button({
  className,
  variant,
  size,
  asChild = false,
  outOfUse,
  ...settings
}: ButtonProps) {
  // The order matters: `outOfUse` comes after `settings` to override the caller's `onClick`. The
  // styles stop the pointer, but Enter and Space would still click a focused button. Left
  // undefined, it keeps an `aria-disabled` that the caller passed.
  const all = {
    className: classNames(buttonVariants({ variant, size }), className),
    ...settings,
    ...(outOfUse !== undefined && { "aria-disabled": outOfUse }),
    ...(outOfUse && { onClick: undefined }),
  };
  // `type` stands before the spread, so a caller's `submit` wins.
  return asChild ? <Slot.Root {...all} /> : <button type="button" {...all} />;
}
