/*
 * Opens a dropdown from an ellipsis button and fills it with the items handed in. The button shows
 * no text, so `label` serves as both its accessible name and its title. `asChild` makes this
 * button the trigger itself, which avoids nesting one button in another.
 */
import { Ellipsis } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "../../ui/button.tsx";
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from "../../ui/dropdown-menu.tsx";

interface MoreActionsMenuProps {
  label: string;
  className: string;
  /** `DropdownMenuItem`s. */
  children: ReactNode;
}

/** What is done to something too seldom for a button of its own. */
export function MoreActionsMenu({ label, className, children }: MoreActionsMenuProps) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="icon" aria-label={label} title={label} className={className}>
          <Ellipsis className="size-4" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">{children}</DropdownMenuContent>
    </DropdownMenu>
  );
}
