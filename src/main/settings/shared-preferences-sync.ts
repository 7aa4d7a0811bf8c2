import { combineUrl } from "../../shared/cloud/service-address.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { canHear } from "../../shared/models/model-status.ts";
import type {
  AppConfig,
  DeepPartial,
  SharedPreferences,
} from "../../shared/settings/app-config.ts";
import { isTooMuch } from "../../shared/settings/cleanup-rules.ts";
import { normalizeCleanupRules, normalizeConfig } from "../../shared/settings/config-normalize.ts";
import { mergeEditedTree } from "../../shared/settings/merge-edited-tree.ts";
import type { RuntimePolicy } from "../../shared/settings/runtime-policy.ts";
import {
  applySharedPreferencesToConfig,
  getSharedPreferencesFromConfig,
} from "../../shared/settings/shared-preferences.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import { fieldsOf, isRecord } from "../../shared/value-kinds.ts";
import { electronNetFetch } from "../cloud/cloud-fetch.ts";
import { getLocalTranscriptionModelStatus } from "../models/dictation-models.ts";
import { describeJsonError } from "./json-error.ts";

const SYNC_TIMEOUT_MS = 10_000;
const CONFLICT_STATUS = 409;

export const LISTS_FULL = "The account's lists of settings are full.";
export const SETTINGS_CHANGED = "Settings changed while saving. Refresh and try again.";

type Fields = Record<string, unknown>;
type Service = { runtimePolicy: RuntimePolicy; authHeaders: Record<string, string> };

/** What the service holds for the account. It is normalised when it reaches the settings. */
type AccountCopy = { version: number; preferences: Fields };

type Failure = {
  success: false;
  status: number | null;
  reason: string;
  /** The settings with the account's lists, where the user has to make room in them first. */
  fullConfig?: AppConfig;
};
type ServiceAnswer =
  | { success: true; copy: AccountCopy }
  /** With the copy that is there now, when another computer wrote first. */
  | (Failure & { copy?: AccountCopy });

export type CloudSyncSuccess = { success: true; changed: boolean; config: AppConfig };
export type CloudSyncOutcome = CloudSyncSuccess | Failure;

function parseReply(text: string): Fields {
  if (!text) return {};
  try {
    return fieldsOf(JSON.parse(text));
  } catch (error) {
    console.warn("Cloud preferences response is not valid JSON:", describeJsonError(error));
    return {};
  }
}

function readCopy({ version, preferences }: Fields): AccountCopy {
  const isVersion = typeof version === "number" && Number.isFinite(version);
  return {
    version: isVersion ? Math.max(0, Math.floor(version)) : 0,
    preferences: fieldsOf(preferences),
  };
}

async function ask(
  { runtimePolicy, authHeaders }: Service,
  verb: "fetch" | "push",
  init: RequestInit,
): Promise<ServiceAnswer> {
  const { baseUrl, endpoints } = runtimePolicy.cloud;
  if (!baseUrl) return { success: false, status: null, reason: "cloud endpoint not configured" };
  if (!authHeaders.Authorization) {
    return { success: false, status: null, reason: "missing authenticated cloud session" };
  }
  let response: Response;
  let text: string;
  try {
    response = await electronNetFetch(combineUrl(baseUrl, endpoints.preferences), {
      ...init,
      headers: { ...authHeaders, ...(init.body ? { "Content-Type": "application/json" } : {}) },
      // Covers the body too: a service may send headers and then hang.
      signal: AbortSignal.timeout(SYNC_TIMEOUT_MS),
    });
    text = await response.text();
  } catch (error) {
    const reason = `preferences ${verb} failed: ${errorMessage(error)}`;
    return { success: false, status: null, reason };
  }
  const { ok, status } = response;
  const reply = parseReply(text);
  // A company's gateway may answer with a page of its own: that says nothing of the account.
  if (ok && isRecord(reply.preferences)) return { success: true, copy: readCopy(reply) };
  const explanation = typeof reply.error === "string" ? reply.error.trim() : "";
  if (status === CONFLICT_STATUS) {
    const reason = explanation || "Version conflict.";
    return { success: false, status, reason, copy: readCopy(reply) };
  }
  const reason = `preferences ${verb} failed (${status}): ${text || "unknown error"}`;
  return { success: false, status, reason: explanation || reason };
}

const fetchCopy = (service: Service) => ask(service, "fetch", { method: "GET" });

/**
 * Another computer's choice of Cloud must not send a voice there that is to stay on this one. Its
 * choice of Local must not end dictation where this account has spoken to the cloud and no model is;
 * on a new computer it holds from the first sentence on.
 */
function keepsOwnRoute(config: AppConfig, merged: AppConfig): boolean {
  if (config.routing.transcription.mode === "local") return true;
  const isUsed = config.preferencesOwner !== undefined;
  const becomesLocal = merged.routing.transcription.mode === "local";
  return isUsed && becomesLocal && !canHear(getLocalTranscriptionModelStatus(merged));
}

function applyAccountCopy(config: AppConfig, { preferences }: AccountCopy): AppConfig {
  const merged = applySharedPreferencesToConfig(config, preferences);
  const { transcription } = config.routing;
  return keepsOwnRoute(config, merged)
    ? simplemerge(merged, { routing: { transcription } })
    : merged;
}

async function pull(config: AppConfig, service: Service): Promise<CloudSyncOutcome> {
  const read = await fetchCopy(service);
  if (!read.success) return read;
  const merged = applyAccountCopy(config, read.copy);
  const changed = JSON.stringify(merged) !== JSON.stringify(config);
  return { success: true, changed, config: merged };
}

/** Other clients spell a replace rule in their own way: without a group, or with all its fields. */
const readAccountItem = (item: unknown) =>
  normalizeCleanupRules({ replace: [item] }).replace[0] ?? item;

async function push(
  config: AppConfig,
  previous: AppConfig,
  reset: DeepPartial<AppConfig>,
  service: Service,
): Promise<CloudSyncOutcome> {
  const before = getSharedPreferencesFromConfig(previous);
  const edited = getSharedPreferencesFromConfig(config);
  if (JSON.stringify(before) === JSON.stringify(edited)) {
    return { success: true, changed: false, config };
  }
  const resetSections = Object.fromEntries(
    Object.entries(edited).filter(([section]) => Object.hasOwn(reset, section)),
  );
  // What only another computer changed keeps the account's value, unless it is reset.
  const write = async ({ version, preferences }: AccountCopy): Promise<ServiceAnswer> => {
    const merged = mergeEditedTree<unknown>(before, edited, preferences, readAccountItem);
    const next = simplemerge(merged, resetSections);
    if (isTooMuch((next as Partial<SharedPreferences>).cleanupRules)) {
      const fullConfig = applyAccountCopy(normalizeConfig(previous), { version, preferences });
      return { success: false, status: null, reason: LISTS_FULL, fullConfig };
    }
    const body = JSON.stringify({ expectedVersion: version, preferences: next });
    return ask(service, "push", { method: "PUT", body });
  };
  const read = await fetchCopy(service);
  if (!read.success) return read;
  let written = await write(read.copy);
  if (!written.success && written.copy) written = await write(written.copy);
  if (!written.success) return written;
  const merged = applyAccountCopy(config, written.copy);
  return { success: true, changed: true, config: merged };
}

/**
 * Pulls the account's preferences; with `previousCfg`, pushes what changed from there to `cfg`, and
 * all that `reset` names.
 */
export function syncSharedPreferencesWithCloud({
  cfg,
  previousCfg,
  reset = {},
  ...service
}: Service & {
  cfg: AppConfig;
  previousCfg?: AppConfig;
  reset?: DeepPartial<AppConfig>;
}): Promise<CloudSyncOutcome> {
  const config = normalizeConfig(cfg);
  return previousCfg ? push(config, previousCfg, reset, service) : pull(config, service);
}
