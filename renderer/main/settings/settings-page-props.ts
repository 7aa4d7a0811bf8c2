export interface SettingsPageProps {
  isActive: boolean;
  /** Asks whether this page is to get its defaults back. */
  onOpenResetDialog: () => void;
}
