import { create } from "zustand";
import type { PublicAuthState } from "../../../src/shared/cloud/account.ts";
import {
  SETTINGS_SECTION_IDS,
  type SettingsSectionId,
} from "../../../src/shared/settings/app-config.ts";

/** In the order of the tab strip and of the arrow keys. */
export const MAIN_TAB_IDS = ["dictation", "copilot", "meeting", "history", "settings"] as const;
export type MainTabId = (typeof MAIN_TAB_IDS)[number];
/** The guide has no tab of its own. */
export type MainViewId = MainTabId | "how-it-works";

const HISTORY_TAB_IDS = ["requests", "meetings"] as const;
export type HistoryTabId = (typeof HISTORY_TAB_IDS)[number];

type TabLocks = Readonly<Record<MainTabId, boolean>>;

/** Asks the settings screen for a page, once: the screen clears it by its id. */
interface SettingsNavigationRequest {
  requestId: number;
  section?: SettingsSectionId;
  source?: string;
}

interface MainViewStore {
  activeTab: MainViewId;
  activeHistoryTab: HistoryTabId;
  activeSettingsSection: SettingsSectionId;
  settingsNavigationRequest: SettingsNavigationRequest | null;
  isAuthenticated: boolean;
  displayName: string;
  isUserMenuOpen: boolean;
  tabLocks: TabLocks;
  setActiveTab(activeTab: MainViewId): void;
  setActiveHistoryTab(activeHistoryTab: HistoryTabId): void;
  setActiveSettingsSection(activeSettingsSection: SettingsSectionId): void;
  requestSettingsNavigation(section?: string, source?: string): void;
  clearSettingsNavigationRequest(requestId: number): void;
  setUserMenuOpen(isUserMenuOpen: boolean): void;
  syncAuthState(authState: PublicAuthState): void;
}

export function normalizeSettingsSection(value: unknown): SettingsSectionId {
  return SETTINGS_SECTION_IDS.find((id) => id === value) ?? "account";
}

export function normalizeHistoryTab(value: unknown): HistoryTabId {
  return HISTORY_TAB_IDS.find((id) => id === value) ?? "requests";
}

export function getDisplayFirstName(name: string): string {
  return name.trim().split(/\s+/)[0] ?? "";
}

function computeTabLocks({ isAuthenticated, entitlements }: PublicAuthState): TabLocks {
  return {
    dictation: !isAuthenticated,
    copilot: !entitlements.copilotAccess,
    meeting: !entitlements.meetingAccess,
    history: !entitlements.historyAccess,
    settings: !isAuthenticated,
  };
}

/** Which view shows, and which of them the account may use. */
export const mainViewStore = create<MainViewStore>((set) => ({
  activeTab: "dictation",
  activeHistoryTab: "requests",
  activeSettingsSection: "account",
  settingsNavigationRequest: null,
  isAuthenticated: false,
  displayName: "",
  isUserMenuOpen: false,
  tabLocks: { dictation: true, copilot: true, meeting: true, history: true, settings: true },
  setActiveTab: (activeTab) => set({ activeTab }),
  setActiveHistoryTab: (activeHistoryTab) => set({ activeHistoryTab }),
  setActiveSettingsSection: (activeSettingsSection) => set({ activeSettingsSection }),
  requestSettingsNavigation: (section, source) =>
    set(({ settingsNavigationRequest }) => ({
      settingsNavigationRequest: {
        requestId: (settingsNavigationRequest?.requestId ?? 0) + 1,
        ...(section ? { section: normalizeSettingsSection(section) } : {}),
        ...(source ? { source } : {}),
      },
    })),
  clearSettingsNavigationRequest: (requestId) =>
    set(({ settingsNavigationRequest }) =>
      settingsNavigationRequest?.requestId === requestId ? { settingsNavigationRequest: null } : {},
    ),
  setUserMenuOpen: (isUserMenuOpen) => set({ isUserMenuOpen }),
  syncAuthState: (authState) =>
    set(({ isUserMenuOpen }) => ({
      isAuthenticated: authState.isAuthenticated,
      displayName: authState.displayName.trim(),
      tabLocks: computeTabLocks(authState),
      isUserMenuOpen: isUserMenuOpen && authState.isAuthenticated,
    })),
}));
