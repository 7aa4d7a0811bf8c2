import { useHistorySignalsStore } from "./history-signals-store.ts";
import {
  type HistoryTabId,
  type MainViewId,
  mainViewStore,
  normalizeSettingsSection,
} from "./main-view-store.ts";

export function handleSelectSettingsSection(section: string): void {
  mainViewStore.getState().setActiveSettingsSection(normalizeSettingsSection(section));
}

/** Each visit to a list reads it anew and shows its newest entry. */
export function handleSelectHistoryTab(tab: HistoryTabId): void {
  mainViewStore.getState().setActiveHistoryTab(tab);
  useHistorySignalsStore.getState().requestHistoryRefresh(tab, true);
}

export function handleSelectTab(tab: MainViewId): void {
  const { setActiveTab, tabLocks, activeHistoryTab } = mainViewStore.getState();
  setActiveTab(tab);
  if (tab === "history" && !tabLocks.history) handleSelectHistoryTab(activeHistoryTab);
}
