import type { PublicAuthState } from "../../shared/cloud/account.ts";
import { countAccountUsage } from "../account/account-usage-stats.ts";
import type { AuthManager } from "../account/auth-manager.ts";
import type { ControllerState } from "../app/controller-state.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { registerHotkey } from "../native/hotkeys.ts";
import type { LiveSettings } from "../settings/live-settings.ts";
import { trackSettingChanges } from "../telemetry/setting-changes.ts";
import {
  getMainWindow,
  showStartupHotkeyLoadingToast,
  showStartupHotkeyReadyToast,
} from "../windows/window-manager.ts";
import { logStartup } from "./startup-log.ts";

/** The controller as its handler modules see it. Everything is read when it is asked for. */
export function createHandlerContext(
  state: ControllerState,
  liveSettings: LiveSettings,
): IpcHandlerContext {
  const capture = (name: string, properties = {}) => state.analytics?.capture(name, properties);

  function getConfig() {
    if (!state.configState) throw new Error("The settings are not loaded yet.");
    return state.configState.config;
  }

  function account(): AuthManager {
    if (!state.authManager) throw new Error("The account is not loaded yet.");
    return state.authManager;
  }

  async function signIn(): Promise<PublicAuthState> {
    const method = "browser";
    capture("sign_in_started");
    let authState: PublicAuthState;
    try {
      authState = await account().signIn();
    } catch (error) {
      capture("sign_in_failed", { method, reason: "error" });
      throw error;
    }
    if (authState.isAuthenticated) capture("signed_in", { method });
    else capture("sign_in_failed", { method, reason: "not_completed" });
    await liveSettings.syncSharedPreferencesAfterAuth();
    return account().getAuthState();
  }

  return {
    getMainWindow,
    getConfig,
    setConfig(next, options) {
      const previous = getConfig();
      liveSettings.setActiveConfig(next, options);
      trackSettingChanges(state.analytics, previous, next);
    },
    getRuntimePolicy() {
      if (!state.runtimePolicyState) throw new Error("The runtime policy is not loaded yet.");
      return state.runtimePolicyState.config;
    },
    getHistoryStore: () => state.historyStore,
    getHistoryStoreError: () => state.historyStoreError,
    getAuthState: () => account().getAuthState(),
    getCloudAuthHeaders: () => account().getCloudAuthHeaders(),
    appUpdater: null,
    isVoiceEngineBusy: () => false,
    signIn,
    async refreshAuth() {
      await account().refresh({ force: true });
      await liveSettings.syncSharedPreferencesAfterAuth();
      return account().getAuthState();
    },
    preflightAuthRefresh: () => account().refreshForCloudPreflight(),
    ensureFreshCloudAuth: (options) => account().ensureFreshCloudAuth(options),
    syncAccountProfile: () => account().syncAccountProfile(),
    async getAccountStats() {
      if (!state.historyStore) {
        throw new Error(state.historyStoreError || "Activity history is unavailable.");
      }
      return countAccountUsage({
        activity: state.historyStore.readActivity(),
        timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
      });
    },
    async signOut() {
      // While it still belongs to the person who leaves.
      if (account().getAuthState().isAuthenticated) capture("signed_out");
      return account().signOut();
    },
    ensureSharedPreferencesPulled: liveSettings.ensureSharedPreferencesPulled,
    trackRendererEvent(name, properties) {
      state.analytics?.capture(name, properties, { fromRenderer: true });
    },
    onTextDelivered: (outcome) => capture("result_delivered", { outcome }),
    onEngineStatePatch: null,
    onStartupHotkey({ status }) {
      if (status !== "renderer-unavailable") return;
      state.startupHotkeyAttemptedWhileUnavailable = true;
      registerHotkey.clearLatchedState("renderer-unavailable");
      showStartupHotkeyLoadingToast();
    },
    onHotkeyReady() {
      logStartup("hotkey-ready");
      if (!state.startupHotkeyAttemptedWhileUnavailable) return;
      state.startupHotkeyAttemptedWhileUnavailable = false;
      showStartupHotkeyReadyToast();
    },
    onHotkeyNotReady() {
      state.startupHotkeyAttemptedWhileUnavailable = false;
    },
    onOverlayRendererReady: () => logStartup("overlay-renderer-ready"),
    onOverlayFirstPaint({ sequence }) {
      const isKnown = sequence !== undefined && Number.isFinite(sequence);
      logStartup("overlay-first-paint", isKnown ? { sequence: Math.round(sequence) } : {});
    },
    onEngineReady: () => logStartup("engine-ready"),
    onMainRendererMounted() {
      logStartup("main-renderer-mounted");
      state.startupBackgroundCoordinator?.startMounted();
    },
    onRendererStartupMilestone(stage, details) {
      logStartup(stage, details);
      if (stage !== "main-ui-interactive") return;
      state.startupBackgroundCoordinator?.startInteractive();
      state.appUpdater?.startInteractive();
    },
  };
}
