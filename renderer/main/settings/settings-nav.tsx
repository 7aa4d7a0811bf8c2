import type { SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import { SidebarButton } from "../../ui/sidebar-button.tsx";
import { BetaLabel } from "../layout/beta-label.tsx";
import { HintText } from "../layout/texts.tsx";
import { SETTINGS_NAV_GROUPS } from "./settings-nav-groups.ts";

interface SettingsNavProps {
  activePage: SettingsSectionId;
  onSelect: (page: SettingsSectionId) => void;
}

export function SettingsNav({ activePage, onSelect }: SettingsNavProps) {
  return (
    <nav aria-label="Settings categories" className="grid gap-5">
      {SETTINGS_NAV_GROUPS.map(({ label, items }) => (
        <div key={label} className="grid gap-1">
          <HintText className="px-2.5 font-medium">{label}</HintText>
          <ul className="grid gap-0.5">
            {items.map(({ id, label: name, icon: Icon, isBeta }) => (
              <li key={id}>
                <SidebarButton
                  isActive={id === activePage}
                  data-settings-section={id}
                  onClick={() => onSelect(id)}
                >
                  <Icon aria-hidden />
                  {isBeta ? <BetaLabel>{name}</BetaLabel> : name}
                </SidebarButton>
              </li>
            ))}
          </ul>
        </div>
      ))}
    </nav>
  );
}
