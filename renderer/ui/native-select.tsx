/*
 * Draws a native `select` that looks like the text fields, with an arrow of its own.
 */
import { ChevronDown } from "lucide-react";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { TEXT_FIELD_LOOK } from "./input.tsx";

/** The platform's own drop-down list; `className` styles the box around it. */
export function NativeSelect({ className, ...settings }: ComponentProps<"select">) {
  // `appearance-none` removes the platform's arrow. The drawn one lets clicks through to the
  // select, and takes up 1.625rem from the right edge, so the padding of 2.25rem keeps the text
  // off it.
  return (
    <span className={classNames("relative inline-flex w-full", className)}>
      <select
        className={classNames(TEXT_FIELD_LOOK, "h-9 appearance-none truncate pr-9")}
        {...settings}
      />
      <ChevronDown
        aria-hidden
        className="pointer-events-none absolute top-2.5 right-2.5 size-4 text-muted-foreground"
      />
    </span>
  );
}
