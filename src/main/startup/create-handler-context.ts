import type { PublicAuthState } from "../../shared/cloud/account.ts";
import type { RuntimePolicy } from "../../shared/settings/runtime-policy.ts";
import type { AuthManager } from "../account/auth-manager.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { logStartup } from "../app/startup-log.ts";
import type { AppUpdater } from "../cloud/app-updater.ts";
import { countAccountUsage } from "../history/account-usage-stats.ts";
import type { OpenedHistory } from "../history/open-history.ts";
import { registerHotkey } from "../hotkeys/hotkeys.ts";
import { localRealtimeWarmupCoordinator } from "../models/local-realtime-warmup.ts";
import {
  showStartupHotkeyLoadingToast,
  showStartupHotkeyReadyToast,
} from "../overlay/toasts/startup-hotkey-toast.ts";
import type { AccountPreferences } from "../settings/account-preferences.ts";
import type { LiveSettings } from "../settings/live-settings.ts";
import type { EngineHost } from "../surfaces/engine-host.ts";
import type { AnalyticsClient } from "../telemetry/analytics-client.ts";
import { trackSettingChanges } from "../telemetry/setting-changes.ts";
import type { StartupBackgroundCoordinator } from "./background-coordinator.ts";
import { isClosing } from "./quit-sequence.ts";

export interface ControllerServices {
  runtimePolicy: RuntimePolicy;
  liveSettings: LiveSettings;
  accountPreferences: AccountPreferences;
  authManager: AuthManager;
  history: OpenedHistory;
  appUpdater: AppUpdater;
  engineHost: EngineHost;
  startupTasks: StartupBackgroundCoordinator;
  /** Null when it is off or failed to start. */
  analytics: AnalyticsClient | null;
}

/** The controller as its handler modules see it. */
export function createHandlerContext({
  runtimePolicy,
  liveSettings,
  accountPreferences,
  authManager,
  history,
  appUpdater,
  engineHost,
  startupTasks,
  analytics,
}: ControllerServices): IpcHandlerContext {
  const capture = (name: string, properties = {}) => analytics?.capture(name, properties);
  /** Somebody pressed the hotkey before it could do anything, and waits to hear that it works. */
  let wasHotkeyTriedTooEarly = false;

  async function signIn(): Promise<PublicAuthState> {
    const method = "browser";
    capture("sign_in_started");
    let authState: PublicAuthState;
    try {
      authState = await authManager.signIn();
    } catch (error) {
      capture("sign_in_failed", { method, reason: "error" });
      throw error;
    }
    if (authState.isAuthenticated) capture("signed_in", { method });
    else capture("sign_in_failed", { method, reason: "not_completed" });
    await accountPreferences.syncSharedPreferencesAfterAuth();
    return authManager.getAuthState();
  }

  return {
    getConfig: liveSettings.getConfig,
    setConfig(next, options) {
      const previous = liveSettings.getConfig();
      liveSettings.setActiveConfig(next, options);
      trackSettingChanges(analytics, previous, next);
    },
    getRuntimePolicy: () => runtimePolicy,
    getHistoryStore: () => history.store,
    getHistoryStoreError: () => history.error,
    isClosing,
    getAuthState: authManager.getAuthState,
    getCloudAuthHeaders: authManager.getCloudAuthHeaders,
    appUpdater,
    signIn,
    async refreshAuth() {
      await authManager.refresh({ force: true });
      await accountPreferences.syncSharedPreferencesAfterAuth();
      return authManager.getAuthState();
    },
    preflightAuthRefresh: authManager.refreshForCloudPreflight,
    ensureFreshCloudAuth: authManager.ensureFreshCloudAuth,
    syncAccountProfile: authManager.syncAccountProfile,
    async getAccountStats() {
      if (!history.store) throw new Error(history.error || "Activity history is unavailable.");
      return countAccountUsage({
        activity: history.store.readActivity(),
        timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
      });
    },
    async signOut() {
      // While it still belongs to the person who leaves.
      if (authManager.getAuthState().isAuthenticated) capture("signed_out");
      return authManager.signOut();
    },
    ensureSharedPreferencesPulled: accountPreferences.ensureSharedPreferencesPulled,
    scheduleLocalModelWarmup: ({ config, reason }) =>
      localRealtimeWarmupCoordinator.scheduleWarmup(config, reason),
    askEngine: (name, args) => engineHost.invoke(name, args),
    trackRendererEvent(name, properties) {
      analytics?.capture(name, properties, { fromRenderer: true });
    },
    onTextDelivered: (outcome) => capture("result_delivered", { outcome }),
    onStartupHotkey() {
      wasHotkeyTriedTooEarly = true;
      registerHotkey.clearLatchedState("renderer-unavailable");
      showStartupHotkeyLoadingToast();
    },
    onHotkeyReady() {
      logStartup("hotkey-ready");
      if (!wasHotkeyTriedTooEarly) return;
      wasHotkeyTriedTooEarly = false;
      showStartupHotkeyReadyToast();
    },
    onHotkeyNotReady() {
      wasHotkeyTriedTooEarly = false;
    },
    onOverlayRendererReady: () => logStartup("overlay-renderer-ready"),
    onOverlayFirstPaint({ sequence }) {
      const isKnown = sequence !== undefined && Number.isFinite(sequence);
      logStartup("overlay-first-paint", isKnown ? { sequence: Math.round(sequence) } : {});
    },
    onMainRendererMounted() {
      logStartup("main-renderer-mounted");
      startupTasks.startMounted();
    },
    onRendererStartupMilestone(stage, details) {
      logStartup(stage, details);
      if (stage !== "main-ui-interactive") return;
      startupTasks.startInteractive();
      appUpdater.startInteractive();
    },
  };
}
