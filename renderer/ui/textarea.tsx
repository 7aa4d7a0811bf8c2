/*
 * Renders a multi-line field that shares its look and text attributes with the input; the caller's
 * props override those attributes.
 */
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { TEXT_FIELD_LOOK, UNCORRECTED_TEXT } from "./input.tsx";

export function Textarea({ className, ...settings }: ComponentProps<"textarea">) {
  return (
    <textarea
      {...UNCORRECTED_TEXT}
      className={classNames(TEXT_FIELD_LOOK, "min-h-20 py-2 leading-relaxed", className)}
      {...settings}
    />
  );
}
