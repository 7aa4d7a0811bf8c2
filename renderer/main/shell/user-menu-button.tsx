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
      aria-label="Open user menu"
      title={displayName}
      {...settings}
      id="user-menu-trigger"
    >
      <span id="user-menu-name" className="max-w-48 truncate">
        {displayName}
      </span>
      <CircleUser className="size-4" />
    </Button>
  );
}
