import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

type BlockProps = ComponentProps<"div">;

export function Card({ className, ...settings }: BlockProps) {
  return (
    <div
      className={classNames("rounded-xl border bg-card text-card-foreground", className)}
      {...settings}
    />
  );
}

export function CardHeader({ className, ...settings }: BlockProps) {
  return <div className={classNames("grid gap-1 px-5 pt-5", className)} {...settings} />;
}

export function CardTitle({ className, ...settings }: BlockProps) {
  return <div className={classNames("font-semibold", className)} {...settings} />;
}

export function CardDescription({ className, ...settings }: BlockProps) {
  return <div className={classNames("text-muted-foreground text-sm", className)} {...settings} />;
}

export function CardContent({ className, ...settings }: BlockProps) {
  return <div className={classNames("p-5", className)} {...settings} />;
}

export function CardFooter({ className, ...settings }: BlockProps) {
  return (
    <div className={classNames("flex items-center gap-2 px-5 pb-5", className)} {...settings} />
  );
}
