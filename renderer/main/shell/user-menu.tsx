import { LogOut, UserCog } from "lucide-react";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../ui/dropdown-menu.tsx";
import { handleAccountSignOut } from "../account/account-actions.ts";
import { handleSelectSettingsSection, handleSelectTab } from "../state/main-view-navigation.ts";
import { mainViewStore } from "../state/main-view-store.ts";
import { UserMenuButton } from "./user-menu-button.tsx";

/** A page's unsaved settings stay while its tab does: this way asks no question. */
function openAccount(): void {
  handleSelectTab("settings");
  handleSelectSettingsSection("account");
}

export default function UserMenu() {
  const isOpen = mainViewStore((view) => view.isUserMenuOpen);
  const setUserMenuOpen = mainViewStore((view) => view.setUserMenuOpen);
  return (
    <DropdownMenu open={isOpen} onOpenChange={setUserMenuOpen}>
      <DropdownMenuTrigger asChild>
        <UserMenuButton aria-controls="user-menu-panel" />
      </DropdownMenuTrigger>
      <DropdownMenuContent id="user-menu-panel" aria-labelledby="user-menu-trigger" align="end">
        <DropdownMenuItem id="user-menu-account" onSelect={openAccount}>
          <UserCog />
          Account
        </DropdownMenuItem>
        <DropdownMenuItem id="user-menu-signout" onSelect={handleAccountSignOut}>
          <LogOut />
          Sign out
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
