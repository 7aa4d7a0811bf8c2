import { useEffect } from "react";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { mainViewStore } from "./main-view-store.ts";

/** Counts that something was used; the controller drops every name and property it doesn't know. */
export function trackUiAnalyticsEvent(
  name: string,
  properties: Record<string, string | number | boolean> = {},
): void {
  try {
    bridge().trackAnalyticsEvent(name, properties);
  } catch {
    // Nobody's work may fail because it could not be counted.
  }
}

/** Reports each view once when the user comes to it. */
export function useTabViewedAnalytics(enabled: boolean): void {
  useEffect(() => {
    if (!enabled) return;
    let lastView = "";
    const report = () => {
      const { activeTab: tab, activeSettingsSection: section } = mainViewStore.getState();
      const view = tab === "settings" ? { tab, section } : { tab };
      const key = JSON.stringify(view);
      if (key === lastView) return;
      lastView = key;
      trackUiAnalyticsEvent("tab_viewed", view);
    };
    report();
    return mainViewStore.subscribe(report);
  }, [enabled]);
}
