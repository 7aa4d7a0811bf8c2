import { classNames } from "../../ui/class-names.ts";

interface BetaLabelProps {
  children: string;
  className?: string;
  betaClassName?: string;
}

export function BetaLabel({ children, className, betaClassName }: BetaLabelProps) {
  return (
    <span className={classNames("inline-flex items-center gap-1.5", className)}>
      <span className="sr-only">{`${children}, beta`}</span>
      <span aria-hidden>{children}</span>
      <span
        aria-hidden
        className={classNames(
          "rounded-full bg-secondary px-1.5 py-px font-medium text-[10px] text-secondary-foreground uppercase tracking-wide",
          betaClassName,
        )}
      >
        Beta
      </span>
    </span>
  );
}
