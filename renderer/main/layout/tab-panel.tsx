import { clsx } from "clsx";
import type { ComponentProps } from "react";
import { classNames } from "../../ui/class-names.ts";

type TabPanelProps = ComponentProps<"section"> & { active: boolean };

/** Fills what is left of the window's height; while another tab shows, it is hidden and keeps its state. */
export function TabPanel({ active, className, ...settings }: TabPanelProps) {
  return (
    <section
      hidden={!active}
      className={classNames(
        clsx(
          "relative min-h-0 flex-1 scroll-py-2 flex-col overflow-y-auto has-data-feature-lock:overflow-hidden",
          active && "flex",
        ),
        className,
      )}
      {...settings}
    />
  );
}
