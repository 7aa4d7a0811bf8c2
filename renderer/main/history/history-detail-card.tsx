import type { ReactNode } from "react";
import { classNames } from "../../ui/class-names.ts";
import { HintText } from "../layout/texts.tsx";
import { HistoryCopyButton } from "./history-copy-button.tsx";

interface DetailBlockProps {
  title: string;
  /** Stands at the title's right. */
  actions?: ReactNode;
  full?: boolean;
  children: ReactNode;
}

export function DetailBlock({ title, actions, full = false, children }: DetailBlockProps) {
  return (
    <section className={classNames("min-w-0", full && "col-span-full")}>
      <header className="mb-1 flex items-center justify-between gap-2">
        <HintText>{title}</HintText>
        {actions}
      </header>
      {children}
    </section>
  );
}

interface HistoryDetailCardProps {
  label: string;
  value: string | null | undefined;
  full?: boolean;
  copy?: boolean;
  className?: string;
}

export function HistoryDetailCard({
  label,
  value,
  full = false,
  copy = false,
  className,
}: HistoryDetailCardProps) {
  const text = value || "n/a";
  return (
    <DetailBlock
      title={label}
      full={full}
      actions={copy && <HistoryCopyButton text={text} label={label} />}
    >
      <p
        className={classNames(
          "whitespace-pre-wrap text-sm leading-relaxed [overflow-wrap:anywhere]",
          className,
          !value && "text-muted-foreground",
        )}
      >
        {text}
      </p>
    </DetailBlock>
  );
}
