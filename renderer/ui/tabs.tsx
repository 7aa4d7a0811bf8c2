import { cva, type VariantProps } from "class-variance-authority";
import { Tabs as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

export const Tabs = Primitive.Root;

export const tabsTriggerVariants = cva(
  "inline-flex h-8 items-center justify-center gap-2 whitespace-nowrap px-3 font-medium text-muted-foreground text-sm outline-none transition-colors hover:text-foreground focus-visible:outline-2 focus-visible:outline-ring disabled:pointer-events-none disabled:opacity-50 data-[state=active]:text-foreground [&_svg]:size-4 [&_svg]:shrink-0",
  {
    variants: {
      variant: {
        default:
          "rounded-md data-[state=active]:bg-background data-[state=active]:shadow-sm dark:data-[state=active]:bg-accent",
        line: "relative rounded-sm after:absolute after:inset-x-3 after:-bottom-1 after:h-0.5 after:rounded-full data-[state=active]:after:bg-primary",
      },
    },
    defaultVariants: { variant: "default" },
  },
);

type TabsListProps = ComponentProps<typeof Primitive.List> &
  VariantProps<typeof tabsTriggerVariants>;

/** Give the list and its triggers the same variant. */
export function TabsList({ className, variant, ...settings }: TabsListProps) {
  return (
    <Primitive.List
      className={classNames(
        "inline-flex items-center gap-1",
        variant === "line" ? "pb-1" : "rounded-lg bg-muted p-1",
        className,
      )}
      {...settings}
    />
  );
}

type TabsTriggerProps = ComponentProps<typeof Primitive.Trigger> &
  VariantProps<typeof tabsTriggerVariants>;

export function TabsTrigger({ className, variant, ...settings }: TabsTriggerProps) {
  return (
    <Primitive.Trigger
      className={classNames(tabsTriggerVariants({ variant }), className)}
      {...settings}
    />
  );
}

export function TabsContent({ className, ...settings }: ComponentProps<typeof Primitive.Content>) {
  return <Primitive.Content className={classNames("outline-none", className)} {...settings} />;
}
