import { Button, type ButtonProps } from "../ui/button.tsx";
import { classNames } from "../ui/class-names.ts";

/** A small control without words: its name is also what shows when one points at it. */
export function IconButton({ name, className, ...settings }: ButtonProps & { name: string }) {
  return (
    <Button
      variant="ghost"
      size="icon"
      aria-label={name}
      title={name}
      className={classNames("size-7 shrink-0 text-muted-foreground [&_svg]:size-4", className)}
      {...settings}
    />
  );
}
