import { clsx } from "clsx";
import type { ComponentProps } from "react";

/** A text as it was written, line by line. */
export const PlainText = (settings: ComponentProps<"p">) => (
  <p
    {...settings}
    className={clsx("whitespace-pre-wrap [overflow-wrap:anywhere]", settings.className)}
  />
);
