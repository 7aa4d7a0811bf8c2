import type { AppConfig } from "../../shared/settings/app-config.ts";
import { getSharedPreferencesFromConfig } from "../../shared/settings/shared-preferences.ts";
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
  SETTINGS_CHANGED,
  syncSharedPreferencesWithCloud,
} from "./shared-preferences-sync.ts";

type PersistedSettings = {
  saved: AppConfig;
  cloudSync: CloudSyncSuccess | { skipped: true; reason: string };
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
): Promise<CloudSyncOutcome> {
  const push = () =>
    syncSharedPreferencesWithCloud({
      cfg: next,
      previousCfg: previous,
      runtimePolicy: ctx.getRuntimePolicy(),
      authHeaders: resolveCloudAuthHeaders(ctx, "preferencesAccess"),
    });
  const outcome = await push();
  if (outcome.success || !isUnauthorizedHttpStatus(outcome.status)) return outcome;
  const refreshed = await refreshCloudAuth(ctx);
  return refreshed?.isAuthenticated && refreshed.userId === userId ? push() : outcome;
}

/**
 * The cloud comes first: when it refuses, neither the file nor the live settings change. While the
 * service answers, another writer may replace the live tree; then this save gives way.
 */
async function persistSharedConfig(
  ctx: IpcHandlerContext,
  next: AppConfig,
  previous: AppConfig,
  options?: SetConfigOptions,
): Promise<PersistedSettings> {
  if (!hasEntitlement(ctx, "preferencesAccess")) {
    throw new Error("User is not authenticated for cloud preferences.");
  }
  const { userId } = getAuthState(ctx);
  if (!userId) throw new Error("Sign in to save cloud preferences.");

  await ctx.ensureSharedPreferencesPulled?.();
  if (ctx.getConfig() !== previous) throw new Error(SETTINGS_CHANGED);
  const outcome = await pushWithAuthRetry(ctx, next, previous, userId);
  if (!outcome.success) throw new Error(outcome.reason);
  if (getAuthState(ctx).userId !== userId) throw new Error("Account changed while saving.");
  if (ctx.getConfig() !== previous) throw new Error(SETTINGS_CHANGED);
  const saved = persistLocalConfig(ctx, { ...outcome.config, preferencesOwner: userId }, options);
  return { saved, cloudSync: { ...outcome, config: saved } };
}

/** Throws with the reason when the account's part changed and the cloud did not take it. */
export async function persistConfigWithSharedSync(
  ctx: IpcHandlerContext,
  next: AppConfig,
  options?: SetConfigOptions,
): Promise<PersistedSettings> {
  const previous = ctx.getConfig();
  if (haveSharedPreferencesChanged(previous, next)) {
    return persistSharedConfig(ctx, next, previous, options);
  }
  const cloudSync = { skipped: true, reason: "Shared preferences unchanged." } as const;
  return { saved: persistLocalConfig(ctx, next, options), cloudSync };
}
