import type { ComponentProps } from "react";
import { classNames } from "../../ui/class-names.ts";

const SIDES = {
  theirs: "justify-self-start rounded-bl-sm bg-secondary",
  mine: "justify-self-end rounded-br-sm border bg-card",
};

interface ChatBubbleProps extends ComponentProps<"div"> {
  side: keyof typeof SIDES;
}

export function ChatBubble({ side, className, ...settings }: ChatBubbleProps) {
  return (
    <div
      className={classNames(
        "max-w-[85%] rounded-2xl px-4 py-2 text-sm leading-relaxed",
        SIDES[side],
        className,
      )}
      {...settings}
    />
  );
}
