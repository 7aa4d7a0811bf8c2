import { BrowserWindow } from "electron";
import type { PublicAuthState } from "../../shared/cloud/account.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { sanitizeDiagnosticText } from "../../shared/errors/user-facing-error.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import { resetSharedPreferences } from "../../shared/settings/shared-preferences.ts";
import type { ControllerState, ModelWarmupRequest } from "../app/controller-state.ts";
import { logStartup } from "../startup/startup-log.ts";
import {
  applyOverlayConfig,
  getEngineWindow,
  getMainWindow,
  getPanelWindow,
  reassertOverlayIfActive,
} from "../windows/window-manager.ts";
import { saveConfig } from "./config-file.ts";
import {
  type CloudSyncSuccess,
  syncSharedPreferencesWithCloud,
} from "./shared-preferences-sync.ts";

const FOCUS_PULL_INTERVAL_MS = 30_000;

export const SETTINGS_CHANGED = "Settings changed while saving. Refresh and try again.";

const NOT_PULLED = { applied: false, changed: false, skippedBecause: "" };

export type LiveSettingsOptions = {
  identifyUser?: (userId: string, authState: PublicAuthState) => void;
  scheduleWarmup?: (request: ModelWarmupRequest) => void;
};

export type LiveSettings = ReturnType<typeof createLiveSettings>;

/** The one way to replace the live settings, and how they follow the signed-in account. */
export function createLiveSettings(
  state: ControllerState,
  { identifyUser, scheduleWarmup }: LiveSettingsOptions = {},
) {
  let isStartPullOver = false;

  function setActiveConfig(next: AppConfig, { broadcast = false } = {}): AppConfig {
    if (!state.configState) throw new Error("The settings are not loaded yet.");
    state.configState.config = next;
    state.configRevision += 1;
    state.ipcRegistry?.send(getEngineWindow(), "config-state-changed", next);
    if (broadcast) state.ipcRegistry?.send(getMainWindow(), "config-state-changed", next);
    return next;
  }

  function requestWarmup(request: ModelWarmupRequest): void {
    if (state.startupModelWarmupCompleted) scheduleWarmup?.(request);
    else state.pendingStartupModelWarmup = request;
  }

  function applySyncedConfig(
    { config, changed }: CloudSyncSuccess,
    expectedRevision: number,
    reason: string,
  ): boolean {
    const { configRevision } = state;
    if (expectedRevision !== configRevision) {
      logStartup("cloud-preferences-stale", { reason, expectedRevision, configRevision });
      return false;
    }
    const saved = saveConfig(config);
    state.hasPulledPreferences = true;
    setActiveConfig(saved, { broadcast: changed });
    applyOverlayConfig(saved.app.overlay, saved.app.baseAssistantHotkey);
    if (changed) requestWarmup({ config: saved, reason: `${reason}-config-changed` });
    return true;
  }

  async function pullPreferences(
    reason: string,
    { refreshOnUnauthorized = false, isSecondTry = false } = {},
  ): Promise<typeof NOT_PULLED> {
    const { configState, runtimePolicyState, authManager } = state;
    if (!configState || !runtimePolicyState || !authManager) return NOT_PULLED;
    const { entitlements, userId } = authManager.getAuthState();
    if (!entitlements.preferencesAccess) return NOT_PULLED;
    const revision = state.configRevision;
    const cfg = configState.config;
    const pull = () =>
      syncSharedPreferencesWithCloud({
        cfg,
        runtimePolicy: runtimePolicyState.config,
        authHeaders: authManager.getCloudAuthHeaders(),
      });

    let outcome = await pull();
    if (refreshOnUnauthorized && !outcome.success && outcome.status === 401) {
      try {
        // Not the context's refresh: that one pulls by itself and would make this pull stale.
        await authManager.refresh({ force: true });
        outcome = await pull();
      } catch {
        // The first answer stands.
      }
    }
    if (!outcome.success) {
      // The reason may be a whole page that some other server answered with.
      console.info("Cloud preference sync skipped:", sanitizeDiagnosticText(outcome.reason));
      return { ...NOT_PULLED, skippedBecause: outcome.reason };
    }
    const isSameUser = userId !== "" && authManager.getAuthState().userId === userId;
    const applied = isSameUser && applySyncedConfig(outcome, revision, reason);
    // Moving the overlay is enough to overtake a pull; the defaults must not stay for that.
    if (isSameUser && !applied && !state.hasPulledPreferences && !isSecondTry) {
      return pullPreferences(reason, { refreshOnUnauthorized, isSecondTry: true });
    }
    return { applied, changed: outcome.changed, skippedBecause: "" };
  }

  async function syncSharedPreferencesAfterAuth(): Promise<void> {
    try {
      await pullPreferences("auth-sync");
    } catch (error) {
      console.info("Cloud preference sync failed:", errorMessage(error));
    }
  }

  async function refreshStartupAuth(): Promise<boolean> {
    try {
      if (!state.authManager) return false;
      if (state.authManager.getAuthState().isAuthenticated) {
        await state.authManager.refreshIfNeeded({ force: false });
      } else {
        await state.authManager.refresh({ force: true });
      }
      return true;
    } catch (error) {
      console.info("Initial auth refresh skipped:", errorMessage(error));
      return false;
    }
  }

  async function refreshStartupAuthAndPreferences(): Promise<void> {
    try {
      await pullPreferencesAtStart();
    } finally {
      isStartPullOver = true;
    }
  }

  async function pullPreferencesAtStart(): Promise<void> {
    logStartup("background-auth-started");
    logStartup("background-auth-completed", { success: await refreshStartupAuth() });
    if (!state.authManager?.getAuthState().entitlements.preferencesAccess) return;
    try {
      logStartup("cloud-preferences-started", { configRevision: state.configRevision });
      const { applied, changed, skippedBecause } = await pullPreferences("startup-sync", {
        refreshOnUnauthorized: true,
      });
      const skipped = skippedBecause !== "";
      if (skipped && !state.configState?.loadedFromDisk) {
        console.info(
          "No local preference cache found; using runtime defaults until cloud becomes reachable.",
        );
      }
      logStartup("cloud-preferences-completed", { applied, changed, skipped });
    } catch (error) {
      console.info("Cloud preference sync failed:", errorMessage(error));
      logStartup("cloud-preferences-completed", { applied: false, error: errorMessage(error) });
    }
  }

  /** For saves: lists travel whole, so one made from the defaults would wipe the account's own. */
  async function ensureSharedPreferencesPulled(): Promise<void> {
    if (state.hasPulledPreferences) return;
    const { applied, skippedBecause } = await pullPreferences("auth-sync", {
      refreshOnUnauthorized: true,
    });
    // A pull that came too late was overtaken by other settings.
    if (!applied) throw new Error(skippedBecause || SETTINGS_CHANGED);
  }

  function handleAuthStateChanged(authState: PublicAuthState): void {
    const userId = authState.isAuthenticated ? authState.userId : "";
    identifyUser?.(userId, authState);
    if (userId !== state.preferencesAccountId && state.configState) {
      state.preferencesAccountId = userId;
      state.hasPulledPreferences = false;
      setActiveConfig(resetSharedPreferences(state.configState.config), { broadcast: true });
    }
    for (const window of [getEngineWindow(), getMainWindow()]) {
      state.ipcRegistry?.send(window, "auth-state-changed", authState);
    }
    // Started without a network, the account's settings come with the first refresh that succeeds.
    const isRefreshed = authState.lastRefreshAt !== null && !authState.refreshInFlight;
    if (isStartPullOver && isRefreshed && !state.hasPulledPreferences) {
      void syncSharedPreferencesAfterAuth();
    }
  }

  function handleWindowFocus(): void {
    const focused = BrowserWindow.getFocusedWindow();
    if (focused && focused === getPanelWindow()) return;
    const isPullDue = Date.now() - state.lastPreferenceFocusRefresh > FOCUS_PULL_INTERVAL_MS;
    if (focused && focused === getMainWindow() && isPullDue) {
      state.lastPreferenceFocusRefresh = Date.now();
      void syncSharedPreferencesAfterAuth();
    }
    reassertOverlayIfActive();
  }

  return {
    setActiveConfig,
    syncSharedPreferencesAfterAuth,
    refreshStartupAuthAndPreferences,
    ensureSharedPreferencesPulled,
    handleAuthStateChanged,
    handleWindowFocus,
  };
}
