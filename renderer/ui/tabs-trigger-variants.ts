import { cva } from "class-variance-authority";

/** The look of one tab. Apart from the tabs themselves, for strips that bring their own keys. */
export const tabsTriggerVariants = cva(
  "inline-flex h-8 items-center justify-center gap-2 whitespace-nowrap px-3 font-medium text-muted-foreground text-sm transition-colors hover:text-foreground focus-visible:outline-2 focus-visible:outline-ring focus-visible:-outline-offset-2 disabled:pointer-events-none disabled:opacity-50 data-[state=active]:text-foreground [&_svg]:size-4 [&_svg]:shrink-0",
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
