import type { AppConfig } from "../../shared/settings/app-config.ts";
import type { AuthManager } from "../account/auth-manager.ts";
import type { AppUpdater } from "../cloud/app-updater.ts";
import type { HistoryStore } from "../history/history-store.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import type { LoadedConfig } from "../settings/config-file.ts";
import type { StartupBackgroundCoordinator } from "../startup/background-coordinator.ts";
import type { AnalyticsClient } from "../telemetry/analytics-client.ts";
import type { LoadedRuntimePolicy } from "./runtime-policy.ts";

export type ModelWarmupRequest = { config: AppConfig; reason: string };

/** What the entry module fills in while it starts, and everything else in the controller reads. */
export type ControllerState = {
  configState: LoadedConfig | null;
  runtimePolicyState: LoadedRuntimePolicy | null;
  historyStore: HistoryStore | null;
  historyStoreError: string | null;
  authManager: AuthManager | null;
  isBootstrappingMainWindow: boolean;
  /** Counts the replacements of the live settings, so that a slow pull can tell it is too late. */
  configRevision: number;
  /** Whose shared preferences the live settings are meant to hold; empty when signed out. */
  preferencesAccountId: string;
  /** Whether they do hold them, and not the defaults that stand in until the first pull. */
  hasPulledPreferences: boolean;
  lastPreferenceFocusRefresh: number;
  startupBackgroundCoordinator: StartupBackgroundCoordinator | null;
  pendingStartupModelWarmup: ModelWarmupRequest | null;
  startupModelWarmupCompleted: boolean;
  ipcRegistry: IpcRegistry | null;
  appUpdater: AppUpdater | null;
  analytics: AnalyticsClient | null;
  startupHotkeyAttemptedWhileUnavailable: boolean;
};

export function createControllerState(): ControllerState {
  return {
    configState: null,
    runtimePolicyState: null,
    historyStore: null,
    historyStoreError: null,
    authManager: null,
    isBootstrappingMainWindow: false,
    configRevision: 0,
    preferencesAccountId: "",
    hasPulledPreferences: false,
    lastPreferenceFocusRefresh: 0,
    startupBackgroundCoordinator: null,
    pendingStartupModelWarmup: null,
    startupModelWarmupCompleted: false,
    ipcRegistry: null,
    appUpdater: null,
    analytics: null,
    startupHotkeyAttemptedWhileUnavailable: false,
  };
}
