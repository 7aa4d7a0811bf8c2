/*
 * Draws a Radix label in the text style of form fields, which a caller's classes can override.
 */
import { Label as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

export function Label({ className, ...settings }: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root className={classNames("font-medium text-sm", className)} {...settings} />;
}
