import type { SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import { SettingsActionsMenu } from "../layout/settings-actions-menu.tsx";
import { SettingsPage, type SettingsPageProps } from "../layout/settings-page.tsx";
import { SettingsSectionPanel } from "../layout/settings-section-panel.tsx";

export interface ResettablePageProps {
  isActive: boolean;
  /** Asks whether the page is to get its defaults back. */
  onOpenResetDialog: () => void;
}

/** A settings page with its head, in whose menu it can be reset. */
export function ResettablePage({
  id,
  isActive,
  onOpenResetDialog,
  ...page
}: ResettablePageProps & Omit<SettingsPageProps, "headerAction"> & { id: SettingsSectionId }) {
  return (
    <SettingsSectionPanel id={`settings-section-${id}`} isActive={isActive}>
      <SettingsPage {...page} headerAction={<SettingsActionsMenu onReset={onOpenResetDialog} />} />
    </SettingsSectionPanel>
  );
}
