import { CircleUser } from "lucide-react";
import type { ComponentProps } from "react";
import { Button } from "../../ui/button.tsx";
import { mainViewStore } from "../state/main-view-store.ts";

/** Stands there at once; its menu comes with the first quiet moment. */
export function UserMenuButton(settings: ComponentProps<typeof Button>) {
  const displayName = mainViewStore((view) => view.displayName);
  return (
    <Button
      variant="ghost"
      size="sm"
      id="user-menu-trigger"
      aria-label="Open user menu"
      title={displayName}
      className="ml-auto max-w-64 text-sm"
      {...settings}
    >
      <span id="user-menu-name" className="truncate">
        {displayName}
      </span>
      <CircleUser className="size-4" />
    </Button>
  );
}
