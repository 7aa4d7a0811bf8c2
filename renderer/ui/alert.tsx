/*
 * A bordered message box with a title and a description, coloured by its variant. Its `alert` role
 * makes screen readers announce it when it appears.
 */
import { cva, type VariantProps } from "class-variance-authority";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

const alertVariants = cva(
  "grid gap-1 rounded-lg border px-4 py-3 text-sm [overflow-wrap:anywhere]",
  {
    variants: {
      variant: {
        default: "bg-card",
        destructive: "border-destructive/30 bg-destructive/5 text-destructive",
      },
    },
    defaultVariants: { variant: "default" },
  },
);

/**
 * Leaving out `variant` gives the default look.
 */
type AlertProps = ComponentProps<"div"> & VariantProps<typeof alertVariants>;

/**
 * `settings` comes after the role, so a caller can pass a quieter one, such as `status`.
 */
export function Alert({ className, variant, ...settings }: AlertProps) {
  return (
    <div role="alert" className={classNames(alertVariants({ variant }), className)} {...settings} />
  );
}

export function AlertTitle({ className, ...settings }: ComponentProps<"div">) {
  return <div className={classNames("font-semibold", className)} {...settings} />;
}

export function AlertDescription({ className, ...settings }: ComponentProps<"div">) {
  return <div className={classNames("leading-relaxed", className)} {...settings} />;
}
