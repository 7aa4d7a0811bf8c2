import type { ComponentProps } from "react";
import { classNames } from "../../ui/class-names.ts";

/** What a step says on the left, and what it shows beside it. */
export function StepColumns({ className, ...settings }: ComponentProps<"div">) {
  return (
    <div
      className={classNames(
        "mx-auto grid w-full max-w-4xl items-center gap-10 min-[700px]:grid-cols-2",
        className,
      )}
      {...settings}
    />
  );
}
