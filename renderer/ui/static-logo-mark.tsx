import type { ComponentProps } from "react";

export type StaticLogoMarkProps = ComponentProps<"svg"> & { title?: string };

/** The product mark at rest; the start-up placeholder in main.html draws the same lines. */
export function StaticLogoMark({ title = "Tovrin", ...settings }: StaticLogoMarkProps) {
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
      <path d="M7 27V61M27 42V61M47 16V61M47 34H81" />
      <circle cx={108} cy={34} r={27} />
    </svg>
  );
}
