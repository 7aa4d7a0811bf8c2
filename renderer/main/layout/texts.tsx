import type { ComponentProps } from "react";
import { classNames } from "../../ui/class-names.ts";

type BlockProps = ComponentProps<"div">;

function withLook<Settings extends { className?: string | undefined }>(
  look: string,
  settings: Settings,
): Settings {
  return { ...settings, className: classNames(look, settings.className) };
}

// The type scale of the window's pages, by what a text is for.

export function PageTitle({ children, ...settings }: ComponentProps<"h1">) {
  const look = "font-semibold text-3xl tracking-tight lg:text-4xl";
  return <h1 {...withLook(look, settings)}>{children}</h1>;
}

export function AppNameHeading({ children, ...settings }: ComponentProps<"h1">) {
  return <h1 {...withLook("font-semibold text-base", settings)}>{children}</h1>;
}

export function SectionHeading({ children, ...settings }: ComponentProps<"h2">) {
  return <h2 {...withLook("font-semibold text-xl tracking-tight", settings)}>{children}</h2>;
}

export function CardHeading({ children, ...settings }: ComponentProps<"h3">) {
  return <h3 {...withLook("font-semibold text-base", settings)}>{children}</h3>;
}

export function RowTitle(settings: BlockProps) {
  return <div {...withLook("font-medium text-base", settings)} />;
}

export function DescriptionText(settings: ComponentProps<"p">) {
  return <p {...withLook("text-muted-foreground text-sm leading-relaxed", settings)} />;
}

export function RowDescription(settings: BlockProps) {
  return <div {...withLook("text-muted-foreground text-sm leading-relaxed", settings)} />;
}

export function MetricValue(settings: BlockProps) {
  return <div {...withLook("truncate font-semibold text-base tabular-nums", settings)} />;
}

export function HintText(settings: BlockProps) {
  return <div {...withLook("text-muted-foreground text-xs", settings)} />;
}
