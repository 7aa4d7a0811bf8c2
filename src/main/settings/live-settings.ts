import { BrowserWindow } from "electron";
import type { PublicAuthState } from "../../shared/cloud/account.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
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
  type CloudSyncOutcome,
  isCurrentConfigRevision,
  syncSharedPreferencesWithCloud,
} from "./shared-preferences-sync.ts";

const FOCUS_PULL_INTERVAL_MS = 30_000;

export type PreferencesPulled = { pulled: true } | { pulled: false; reason: string };

export type LiveSettingsOptions = {
  identifyUser?: (userId: string, authState: PublicAuthState) => void;
  scheduleWarmup?: (request: ModelWarmupRequest) => void;
};

export type LiveSettings = ReturnType<typeof createLiveSettings>;

function logSkipped(outcome: CloudSyncOutcome | null): boolean {
  if (!outcome || !("skipped" in outcome) || !outcome.reason) return false;
  console.info("Cloud preference sync skipped:", outcome.reason);
  return true;
}

/** The one way to replace the live settings, and how they follow the signed-in account. */
export function createLiveSettings(
  state: ControllerState,
  { identifyUser, scheduleWarmup }: LiveSettingsOptions = {},
) {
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
    outcome: CloudSyncOutcome,
    expectedRevision: number,
    reason: string,
  ): boolean {
    if (!("config" in outcome) || !outcome.config) return false;
    const { configRevision } = state;
    if (!isCurrentConfigRevision(expectedRevision, configRevision)) {
      logStartup("cloud-preferences-stale", { reason, expectedRevision, configRevision });
      return false;
    }
    const changed = "changed" in outcome && outcome.changed;
    const saved = saveConfig(outcome.config);
    state.hasPulledPreferences = true;
    setActiveConfig(saved, { broadcast: changed });
    applyOverlayConfig(saved.app.overlay, saved.app.baseAssistantHotkey);
    if (changed) requestWarmup({ config: saved, reason: `${reason}-config-changed` });
    return true;
  }

  /** Null when there is nothing to pull for: still starting, or an account without the right. */
  async function pullPreferences(reason: string, { refreshOnUnauthorized = false } = {}) {
    const { configState, runtimePolicyState, authManager } = state;
    if (!configState || !runtimePolicyState || !authManager) return null;
    const { entitlements, userId } = authManager.getAuthState();
    if (!entitlements.preferencesAccess) return null;
    const revision = state.configRevision;
    const cfg = configState.config;
    const pull = () =>
      syncSharedPreferencesWithCloud({
        cfg,
        runtimePolicy: runtimePolicyState.config,
        authHeaders: authManager.getCloudAuthHeaders(),
      });

    let outcome = await pull();
    if (refreshOnUnauthorized && "status" in outcome && outcome.status === 401) {
      try {
        // Not the context's refresh: that one pulls by itself and would make this pull stale.
        await authManager.refresh({ force: true });
        outcome = await pull();
      } catch {
        // The first answer stands.
      }
    }
    const isSameUser = userId !== "" && authManager.getAuthState().userId === userId;
    const applied =
      isSameUser && "success" in outcome && applySyncedConfig(outcome, revision, reason);
    return { outcome, applied };
  }

  async function syncSharedPreferencesAfterAuth(): Promise<void> {
    try {
      const pull = await pullPreferences("auth-sync");
      logSkipped(pull?.outcome ?? null);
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
    logStartup("background-auth-started");
    logStartup("background-auth-completed", { success: await refreshStartupAuth() });
    if (!state.authManager?.getAuthState().entitlements.preferencesAccess) return;
    try {
      logStartup("cloud-preferences-started", { configRevision: state.configRevision });
      const pull = await pullPreferences("startup-sync", { refreshOnUnauthorized: true });
      if (logSkipped(pull?.outcome ?? null) && !state.configState?.loadedFromDisk) {
        console.info(
          "No local preference cache found; using runtime defaults until cloud becomes reachable.",
        );
      }
      logStartup("cloud-preferences-completed", {
        applied: pull?.applied ?? false,
        changed: pull !== null && "changed" in pull.outcome && pull.outcome.changed,
        skipped: pull !== null && "skipped" in pull.outcome,
      });
    } catch (error) {
      console.info("Cloud preference sync failed:", errorMessage(error));
      logStartup("cloud-preferences-completed", { applied: false, error: errorMessage(error) });
    }
  }

  /** For saves: lists travel whole, so one made from the defaults would wipe the account's own. */
  async function ensureSharedPreferencesPulled(): Promise<PreferencesPulled> {
    if (state.hasPulledPreferences) return { pulled: true };
    const pull = await pullPreferences("auth-sync", { refreshOnUnauthorized: true });
    if (state.hasPulledPreferences) return { pulled: true };
    const reason = pull && "reason" in pull.outcome ? pull.outcome.reason : "";
    return { pulled: false, reason: reason || "Could not save cloud preferences." };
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
    applySyncedConfig,
    syncSharedPreferencesAfterAuth,
    refreshStartupAuthAndPreferences,
    ensureSharedPreferencesPulled,
    handleAuthStateChanged,
    handleWindowFocus,
  };
}
