import { Button, type ButtonProps } from "../../ui/button.tsx";

/** A link within a text; it leads to another place of the application. */
export function InlineLink(settings: ButtonProps) {
  return (
    <Button
      variant="link"
      className="inline h-auto whitespace-normal p-0 text-left align-baseline"
      {...settings}
    />
  );
}
