/*
 * Styles the Radix tabs in two looks, boxed or underlined. Radix links list, triggers and panels
 * through the root and tracks the selected one, but the variant does not travel that way: the list
 * and every trigger receive it as their own prop.
 */
import type { VariantProps } from "class-variance-authority";
import { Tabs as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { tabsTriggerVariants } from "./tabs-trigger-variants.ts";

export const Tabs = Primitive.Root;

type TabsListProps = ComponentProps<typeof Primitive.List> &
  VariantProps<typeof tabsTriggerVariants>;

/** Give the list and its triggers the same variant. */
export function TabsList({ className, variant, ...settings }: TabsListProps) {
  // The line variant's bottom padding makes room for the underline, which a trigger draws 0.25rem
  // below itself.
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
