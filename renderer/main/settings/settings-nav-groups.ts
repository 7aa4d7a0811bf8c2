import {
  AppWindow,
  Bot,
  ChartColumn,
  CircleUser,
  Keyboard,
  type LucideIcon,
  Mic,
  ShieldCheck,
  Sparkles,
  Type,
  UserRound,
  Users,
} from "lucide-react";
import type { SettingsSectionId } from "../../../src/shared/settings/app-config.ts";

interface SettingsNavItem {
  id: SettingsSectionId;
  label: string;
  icon: LucideIcon;
  isBeta?: true;
}

export const SETTINGS_NAV_GROUPS: readonly { label: string; items: readonly SettingsNavItem[] }[] =
  [
    {
      label: "Account",
      items: [
        { id: "account", label: "Account", icon: CircleUser },
        { id: "stats", label: "Stats", icon: ChartColumn },
      ],
    },
    {
      label: "Personalization",
      items: [
        { id: "user-context", label: "Profile", icon: UserRound },
        { id: "text-cleanup", label: "Text Cleanup", icon: Sparkles },
        { id: "output", label: "Output", icon: Type },
      ],
    },
    {
      label: "Modes",
      items: [
        { id: "transcription", label: "Dictation Mode", icon: Mic },
        { id: "copilot", label: "Copilot Mode", icon: Bot },
        { id: "meeting", label: "Meetings", icon: Users, isBeta: true },
      ],
    },
    {
      label: "Desktop",
      items: [
        { id: "hotkeys", label: "Hotkeys", icon: Keyboard },
        { id: "app", label: "App", icon: AppWindow },
        { id: "privacy", label: "Privacy & Data", icon: ShieldCheck },
      ],
    },
  ];

const ITEMS = new Map(
  SETTINGS_NAV_GROUPS.flatMap(({ items }) => items).map((item) => [item.id, item]),
);

export function getSettingsNavItem(id: SettingsSectionId): SettingsNavItem {
  const item = ITEMS.get(id);
  if (!item) throw new Error(`No settings page is called "${id}".`);
  return item;
}
