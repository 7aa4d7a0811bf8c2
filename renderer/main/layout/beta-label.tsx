/**
 * Shows a text with a Beta badge; screen readers get a single phrase instead, such as "Meetings,
 * beta", and skip the visible parts.
 */
export function BetaLabel({ children }: { children: string }) {
  return (
    <span className="inline-flex items-center gap-1.5">
      <span className="sr-only">{`${children}, beta`}</span>
      <span aria-hidden>{children}</span>
      <span
        aria-hidden
        className="rounded-full bg-secondary px-1.5 py-px font-medium text-[10px] text-secondary-foreground uppercase tracking-wide"
      >
        Beta
      </span>
    </span>
  );
}
