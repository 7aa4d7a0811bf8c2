import type { AppConfig } from "../../shared/settings/app-config.ts";
import { getSharedPreferencesFromConfig } from "../../shared/settings/shared-preferences.ts";
import {
  getAuthState,
  hasEntitlement,
  isUnauthorizedHttpStatus,
  refreshCloudAuth,
  resolveCloudAuthHeaders,
} from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { saveConfig } from "./config-file.ts";
import {
  type CloudSyncOutcome,
  type CloudSyncSuccess,
  syncSharedPreferencesWithCloud,
} from "./shared-preferences-sync.ts";

const SETTINGS_CHANGED = "Settings changed while saving. Refresh and try again.";

type Skipped = { skipped: true; reason: string };

export type PersistedSettings = { saved: AppConfig; cloudSync: Skipped | CloudSyncSuccess };

function skip(reason: string): Skipped {
  return { skipped: true, reason };
}

/** For settings that stay on this computer. */
export function persistLocalConfig(ctx: IpcHandlerContext, next: AppConfig): AppConfig {
  const saved = saveConfig(next);
  ctx.setConfig(saved);
  return saved;
}

export function haveSharedPreferencesChanged(previous: AppConfig, next: AppConfig): boolean {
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
      authHeaders: resolveCloudAuthHeaders(ctx),
      pushLocal: true,
    });
  const outcome = await push();
  if (!("status" in outcome) || !isUnauthorizedHttpStatus(outcome.status)) return outcome;
  const refreshed = await refreshCloudAuth(ctx);
  return refreshed?.isAuthenticated && refreshed.userId === userId ? push() : outcome;
}

/**
 * The cloud comes first: when it refuses, neither the file nor the live settings change. While the
 * service answers, another writer may replace the live tree; then this save gives way.
 */
export async function pushSharedPreferencesIfDirty(
  ctx: IpcHandlerContext,
  next: AppConfig,
  previous: AppConfig,
): Promise<CloudSyncOutcome> {
  if (!hasEntitlement(ctx, "preferencesAccess")) {
    return skip("User is not authenticated for cloud preferences.");
  }
  const { userId } = getAuthState(ctx);
  if (!userId) return skip("Sign in to save cloud preferences.");

  if (ctx.ensureSharedPreferencesPulled) {
    const pull = await ctx.ensureSharedPreferencesPulled();
    if (ctx.getConfig() !== previous) return skip(SETTINGS_CHANGED);
    if (!pull.pulled) return skip(pull.reason);
  }
  const outcome = await pushWithAuthRetry(ctx, next, previous, userId);
  if (!("success" in outcome)) return outcome;
  if (getAuthState(ctx).userId !== userId) return skip("Account changed while saving.");
  if (ctx.getConfig() !== previous) return skip(SETTINGS_CHANGED);
  return { ...outcome, config: persistLocalConfig(ctx, outcome.config) };
}

/** Throws with the reason when the account's part changed and the cloud did not take it. */
export async function persistConfigWithSharedSync(
  ctx: IpcHandlerContext,
  next: AppConfig,
): Promise<PersistedSettings> {
  const previous = ctx.getConfig();
  if (!haveSharedPreferencesChanged(previous, next)) {
    const saved = persistLocalConfig(ctx, next);
    return { saved, cloudSync: skip("Shared preferences unchanged.") };
  }
  const cloudSync = await pushSharedPreferencesIfDirty(ctx, next, previous);
  if ("success" in cloudSync) return { saved: cloudSync.config, cloudSync };
  throw new Error(cloudSync.reason || "Could not save cloud preferences.");
}
