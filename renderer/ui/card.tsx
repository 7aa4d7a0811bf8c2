/*
 * A rounded, bordered container in the card colours; other div props pass through to the element.
 */
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

type BlockProps = ComponentProps<"div">;

export function Card({ className, ...settings }: BlockProps) {
  return (
    <div
      className={classNames("rounded-xl border bg-card text-card-foreground", className)}
      {...settings}
    />
  );
}
