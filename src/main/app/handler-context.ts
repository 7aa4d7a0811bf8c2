import type {
  AccountUsageStats,
  EntitlementKey,
  PublicAuthState,
} from "../../shared/cloud/account.ts";
import type { ExecutionSession, ExecutionSessionRequest } from "../../shared/cloud/protocol.ts";
import type { HotkeyTriggerPayload } from "../../shared/native/hotkey-trigger.ts";
import type { TextDeliveryOutcome } from "../../shared/native/text-delivery.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import type { RuntimePolicy } from "../../shared/settings/runtime-policy.ts";
import type { AppUpdater } from "../cloud/app-updater.ts";
import type { HistoryStore } from "../history/history-store.ts";
import type { EngineHost } from "../surfaces/engine-host.ts";

/**
 * What a change of the settings redoes although they may not differ: a reset, or a save of the
 * dictation's settings, ends a choice made on the pill.
 */
export type SettingsRedo = "rewrite";

export type SetConfigOptions = {
  /** The main window knows what it saved itself; this tells it of changes made elsewhere. */
  broadcast?: boolean;
  redo?: SettingsRedo;
};

export type ModelWarmupRequest = { config: AppConfig; reason: string };

export type CloudAuthFreshnessOptions = { maxWaitMs?: number; minRemainingMs?: number };

export type CloudAuthFreshness = {
  authState: PublicAuthState;
  waitedMs: number;
  refreshStarted: boolean;
  refreshInFlight: boolean;
};

/**
 * What every handler module gets. The optional members are those that modules add for one another:
 * read them while serving a request, when all modules are registered.
 */
export type IpcHandlerContext = {
  /** The live tree itself, not a copy: saves compare it by identity. */
  getConfig: () => AppConfig;
  setConfig: (next: AppConfig, options?: SetConfigOptions) => void;
  getRuntimePolicy: () => RuntimePolicy;
  getHistoryStore: () => HistoryStore | null;
  getHistoryStoreError: () => string | null;
  /** Its user is leaving, and reads no toast any more. */
  isClosing: () => boolean;
  getAuthState: () => PublicAuthState;
  getCloudAuthHeaders: (right?: EntitlementKey) => Record<string, string>;
  appUpdater: AppUpdater;
  signIn: () => Promise<PublicAuthState>;
  refreshAuth: () => Promise<PublicAuthState>;
  preflightAuthRefresh: () => PublicAuthState;
  ensureFreshCloudAuth: (options?: CloudAuthFreshnessOptions) => Promise<CloudAuthFreshness>;
  syncAccountProfile: () => Promise<PublicAuthState>;
  getAccountStats: () => Promise<AccountUsageStats>;
  signOut: () => Promise<PublicAuthState>;
  askEngine: EngineHost["invoke"];
  trackRendererEvent: (name: string, properties: Record<string, unknown>) => void;
  onTextDelivered: (outcome: TextDeliveryOutcome) => void;
  /** Without a trigger when it was the mini bar that was clicked. */
  onStartupHotkey: (trigger?: HotkeyTriggerPayload) => void;
  onOverlayRendererReady: () => void;
  onOverlayFirstPaint: (details: { sequence?: number }) => void;
  onHotkeyReady: () => void;
  onHotkeyNotReady: () => void;
  onMainRendererMounted: () => void;
  onRendererStartupMilestone: (stage: string, details: { rendererElapsedMs?: number }) => void;

  /**
   * Until the first pull the live settings hold defaults in place of the account's preferences. A
   * save would put those over the account's own lists on every computer, so it asks here first.
   * Rejects with the reason when they cannot be had.
   */
  ensureSharedPreferencesPulled?: () => Promise<void>;
  scheduleLocalModelWarmup?: (request: ModelWarmupRequest) => void;
  /** Whether the local model rewrites what is dictated now. */
  isRewrittenHere?: () => boolean;

  publishVoiceCapability?: () => void;
  /** Whether anything is said or written that the history does not have yet. */
  hasUnsavedWords?: () => boolean;
  cloudExecutionGateway?: {
    create: (payload: ExecutionSessionRequest) => Promise<ExecutionSession>;
  };
};
