import { Tooltip as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { ANCHORED_MOTION } from "./popover.tsx";

const OPEN_DELAY_MS = 400;

/** Brings its own provider, so that it works wherever it stands. */
export function Tooltip(settings: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Provider delayDuration={OPEN_DELAY_MS}>
      <Primitive.Root {...settings} />
    </Primitive.Provider>
  );
}

/** A button that only gets the focus back, from a dialog that a click opened, explains nothing. */
export function TooltipTrigger(settings: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      onFocus={(event) => {
        if (!event.currentTarget.matches(":focus-visible")) event.preventDefault();
      }}
      {...settings}
    />
  );
}

export function TooltipContent({
  className,
  sideOffset = 4,
  ...settings
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        sideOffset={sideOffset}
        className={classNames(
          "z-50 max-w-72 text-balance rounded-md bg-foreground px-2.5 py-1.5 text-background text-xs",
          ANCHORED_MOTION,
          className,
        )}
        {...settings}
      />
    </Primitive.Portal>
  );
}
