/*
 * Offers a menu with one entry, which calls `onReset` as soon as it is chosen; no question is
 * asked here first.
 */
import { RotateCcw } from "lucide-react";
import { DropdownMenuItem } from "../../ui/dropdown-menu.tsx";
import { MoreActionsMenu } from "./more-actions-menu.tsx";

export function SettingsActionsMenu({ onReset }: { onReset: () => void }) {
  return (
    <MoreActionsMenu label="Settings actions" className="rounded-full">
      <DropdownMenuItem onSelect={onReset}>
        <RotateCcw />
        Reset to defaults
      </DropdownMenuItem>
    </MoreActionsMenu>
  );
}
