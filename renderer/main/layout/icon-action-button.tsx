/*
 * Presets the shared button for a single icon and, when a tooltip text is given, makes it that
 * tooltip's trigger.
 */
import { Button, type ButtonProps } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../ui/tooltip.tsx";

type IconActionButtonProps = Omit<ButtonProps, "size"> & { tooltip?: string };

/** A small square button for one icon. Give it an `aria-label`. */
export function IconActionButton({
  variant = "outline",
  tooltip,
  className,
  ...settings
}: IconActionButtonProps) {
  // `className` is taken out of the spread settings, so a caller's classes join the preset ones
  // instead of replacing them.
  const button = (
    <Button
      variant={variant}
      size="icon"
      className={classNames(
        "size-8 transition hover:-translate-y-px active:translate-y-0 [&_svg]:size-4",
        className,
      )}
      {...settings}
    />
  );
  // An empty text counts as no tooltip.
  if (!tooltip) return button;
  return (
    <Tooltip>
      <TooltipTrigger asChild>{button}</TooltipTrigger>
      <TooltipContent>{tooltip}</TooltipContent>
    </Tooltip>
  );
}
