import { errorMessage } from "../../shared/errors/error-message.ts";
import type { AppConfig, DeepPartial } from "../../shared/settings/app-config.ts";
import { isTooMuch } from "../../shared/settings/cleanup-rules.ts";
import { normalizeConfig } from "../../shared/settings/config-normalize.ts";
import { mergeEditedTree } from "../../shared/settings/merge-edited-tree.ts";
import { getSharedPreferencesFromConfig } from "../../shared/settings/shared-preferences.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import {
  getAuthState,
  hasEntitlement,
  isUnauthorizedHttpStatus,
  refreshCloudAuth,
  resolveCloudAuthHeaders,
} from "../account/cloud-auth.ts";
import type { IpcHandlerContext, SetConfigOptions } from "../app/handler-context.ts";
import { saveConfig } from "./config-file.ts";
import {
  type CloudSyncOutcome,
  type CloudSyncSuccess,
  LISTS_FULL,
  SETTINGS_CHANGED,
  syncSharedPreferencesWithCloud,
} from "./shared-preferences-sync.ts";

type PersistedSettings = {
  saved: AppConfig;
  cloudSync: CloudSyncSuccess | { skipped: true; reason: string };
};

type SharedSaveOptions = SetConfigOptions & {
  /** What holds afterwards, whatever another computer has made of it. */
  reset?: DeepPartial<AppConfig>;
};

/** For settings that stay on this computer. */
export function persistLocalConfig(
  ctx: IpcHandlerContext,
  next: AppConfig,
  options?: SetConfigOptions,
): AppConfig {
  const saved = saveConfig(next);
  ctx.setConfig(saved, options);
  return saved;
}

function haveSharedPreferencesChanged(previous: AppConfig, next: AppConfig): boolean {
  const textOf = (config: AppConfig) => JSON.stringify(getSharedPreferencesFromConfig(config));
  return textOf(previous) !== textOf(next);
}

async function pushWithAuthRetry(
  ctx: IpcHandlerContext,
  next: AppConfig,
  previous: AppConfig,
  userId: string,
  reset: DeepPartial<AppConfig> = {},
): Promise<CloudSyncOutcome> {
  // What the account was never told counts as a change, whichever way it went since.
  const mode = next.routing.transcription.mode === "local" ? "cloud" : "local";
  const previousCfg = previous.isLocalUntold
    ? simplemerge(previous, { routing: { transcription: { mode } } })
    : previous;
  const push = () =>
    syncSharedPreferencesWithCloud({
      cfg: next,
      previousCfg,
      reset,
      runtimePolicy: ctx.getRuntimePolicy(),
      authHeaders: resolveCloudAuthHeaders(ctx, "preferencesAccess"),
    });
  const outcome = await push();
  if (outcome.success || !isUnauthorizedHttpStatus(outcome.status)) return outcome;
  const refreshed = await refreshCloudAuth(ctx);
  return refreshed?.isAuthenticated && refreshed.userId === userId ? push() : outcome;
}

function requireUser(ctx: IpcHandlerContext, userId: string): void {
  if (getAuthState(ctx).userId !== userId) throw new Error("Account changed while saving.");
}

/**
 * The cloud comes first: when it refuses, neither the file nor the live settings change. While the
 * service answers, another writer may replace the live tree; then this save gives way.
 */
async function persistSharedConfig(
  ctx: IpcHandlerContext,
  edited: AppConfig,
  editedFrom: AppConfig,
  userId: string,
  { reset, ...options }: SharedSaveOptions = {},
): Promise<PersistedSettings> {
  // After a start without a network there is no token yet.
  await ctx.ensureFreshCloudAuth();
  await ctx.ensureSharedPreferencesPulled?.();
  requireUser(ctx, userId);
  const previous = ctx.getConfig();
  const merged = reset
    ? simplemerge(previous, reset)
    : mergeEditedTree(editedFrom, edited, previous);
  if (isTooMuch(merged.cleanupRules)) throw new Error(LISTS_FULL);
  const next = previous === editedFrom ? edited : normalizeConfig(merged);
  const outcome = await pushWithAuthRetry(ctx, next, previous, userId, reset);
  requireUser(ctx, userId);
  const isOvertaken = ctx.getConfig() !== previous;
  if (!outcome.success) {
    // The page then has all words, and tells how many are to go.
    const { fullConfig } = outcome;
    if (fullConfig && !isOvertaken) persistLocalConfig(ctx, fullConfig, { broadcast: true });
    throw new Error(outcome.reason);
  }
  if (isOvertaken) throw new Error(SETTINGS_CHANGED);
  const { isLocalUntold: _told, ...config } = outcome.config;
  const saved = persistLocalConfig(ctx, { ...config, preferencesOwner: userId }, options);
  return { saved, cloudSync: { ...outcome, config: saved } };
}

const isLocal = ({ routing }: AppConfig) => routing.transcription.mode === "local";

/** Whoever wants to be heard by this computer alone waits for nobody, least of all for the cloud. */
async function persistChoiceOfLocal(
  ctx: IpcHandlerContext,
  next: AppConfig,
  previous: AppConfig,
  userId: string,
  options?: SetConfigOptions,
): Promise<PersistedSettings> {
  const choice = { preferencesOwner: userId, isLocalUntold: true };
  const { routing } = next;
  const chosen = {
    ...previous,
    routing: { ...previous.routing, transcription: routing.transcription },
  };
  if (haveSharedPreferencesChanged(chosen, next)) {
    const saved = persistLocalConfig(ctx, { ...chosen, ...choice }, { broadcast: true });
    return persistSharedConfig(ctx, { ...next, ...choice }, saved, userId, options);
  }
  const saved = persistLocalConfig(ctx, { ...next, ...choice }, options);
  try {
    return await persistSharedConfig(ctx, saved, saved, userId);
  } catch (error) {
    const cloudSync = { skipped: true, reason: errorMessage(error) } as const;
    return { saved: ctx.getConfig(), cloudSync };
  }
}

/** Throws with the reason when the account's part changed and the cloud did not take it. */
export async function persistConfigWithSharedSync(
  ctx: IpcHandlerContext,
  next: AppConfig,
  options?: SharedSaveOptions,
): Promise<PersistedSettings> {
  const previous = ctx.getConfig();
  if (!haveSharedPreferencesChanged(previous, next)) {
    const cloudSync = { skipped: true, reason: "Shared preferences unchanged." } as const;
    return { saved: persistLocalConfig(ctx, next, options), cloudSync };
  }
  if (!hasEntitlement(ctx, "preferencesAccess")) {
    throw new Error("User is not authenticated for cloud preferences.");
  }
  const { userId } = getAuthState(ctx);
  if (!userId) throw new Error("Sign in to save cloud preferences.");
  const persist = isLocal(next) && !isLocal(previous) ? persistChoiceOfLocal : persistSharedConfig;
  return persist(ctx, next, previous, userId, options);
}
