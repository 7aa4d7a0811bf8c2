import type { ComponentProps } from "react";

export type LogoMarkProps = ComponentProps<"svg"> & { title?: string };

/** What both forms of the product mark share: all but its bars. */
export function LogoFrame({ title = "Tovrin", children, ...settings }: LogoMarkProps) {
  return (
    <svg
      viewBox="-2 -2 146 72"
      role="img"
      aria-label={title}
      fill="none"
      stroke="#0f766e"
      strokeWidth={14}
      strokeLinecap="round"
      {...settings}
    >
      {children}
      <path d="M47 34H81" />
      <circle cx={108} cy={34} r={27} />
    </svg>
  );
}

/** The product mark at rest; the start-up placeholder in main.html draws the same lines. */
export function StaticLogoMark(settings: LogoMarkProps) {
  return (
    <LogoFrame {...settings}>
      <path d="M7 27V61M27 42V61M47 16V61" />
    </LogoFrame>
  );
}
