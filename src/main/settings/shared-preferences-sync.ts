import { errorMessage } from "../../shared/errors/error-message.ts";
import { isRecord } from "../../shared/ipc/value-limits.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import { normalizeConfig } from "../../shared/settings/config-normalize.ts";
import { fieldsOf } from "../../shared/settings/fields-of.ts";
import { describeJsonError } from "../../shared/settings/json-error.ts";
import type { RuntimePolicy } from "../../shared/settings/runtime-policy.ts";
import {
  applySharedPreferencesToConfig,
  getSharedPreferencesFromConfig,
} from "../../shared/settings/shared-preferences.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import { combineUrl } from "../../shared/settings/text-helpers.ts";
import { electronNetFetch } from "../cloud/cloud-fetch.ts";

export { applySharedPreferencesToConfig, getSharedPreferencesFromConfig };

export const SYNC_TIMEOUT_MS = 10_000;

type Fields = Record<string, unknown>;
type AuthHeaders = Record<string, string>;

/** The account's copy as the service reports it. It is normalised when it reaches the settings. */
export type PreferencesEnvelope = { version: number; updatedAt: string; preferences: Fields };

export type PreferencesFailure =
  { skipped: true; reason: string } | { error: true; status: number | null; reason: string };
export type PreferencesConflict = {
  conflict: true;
  status: 409;
  envelope: PreferencesEnvelope;
  reason: string;
};
export type PreferencesReadResult =
  PreferencesFailure | { success: true; envelope: PreferencesEnvelope };
export type PreferencesCallResult = PreferencesReadResult | PreferencesConflict;

export type CloudSyncSuccess = { success: true; changed: boolean; config: AppConfig };
export type CloudSyncOutcome =
  | CloudSyncSuccess
  | { skipped: true; status?: number | null; reason: string; config?: AppConfig }
  | Extract<PreferencesFailure, { error: true }>;

type RequestContext = { runtimePolicy: RuntimePolicy; authHeaders: AuthHeaders };

type JsonReply = { ok: boolean; status: number; text: string; data: Fields };

function parseReply(text: string): Fields {
  if (!text) return {};
  try {
    return fieldsOf(JSON.parse(text));
  } catch (error) {
    console.warn("Cloud preferences response is not valid JSON:", describeJsonError(error));
    return {};
  }
}

/** One time limit covers the reply and its body: a service may send headers and then hang. */
async function requestJson(
  { runtimePolicy, authHeaders }: RequestContext,
  verb: "fetch" | "push",
  init: { method: string; headers?: AuthHeaders; body?: string },
): Promise<JsonReply | PreferencesFailure> {
  const { baseUrl, endpoints } = runtimePolicy.cloud;
  if (!baseUrl) return { skipped: true, reason: "cloud endpoint not configured" };
  if (!authHeaders.Authorization) {
    return { skipped: true, reason: "missing authenticated cloud session" };
  }
  try {
    const response = await electronNetFetch(combineUrl(baseUrl, endpoints.preferences), {
      ...init,
      headers: { ...authHeaders, ...init.headers },
      signal: AbortSignal.timeout(SYNC_TIMEOUT_MS),
    });
    const text = await response.text();
    return { ok: response.ok, status: response.status, text, data: parseReply(text) };
  } catch (error) {
    const reason = `preferences ${verb} failed: ${errorMessage(error)}`;
    return { error: true, status: null, reason };
  }
}

function readEnvelope({ version, updatedAt, preferences }: Fields): PreferencesEnvelope {
  return {
    version: wholeVersion(version) ?? 0,
    updatedAt: typeof updatedAt === "string" ? updatedAt : new Date().toISOString(),
    preferences: fieldsOf(preferences),
  };
}

function wholeVersion(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value)
    ? Math.max(0, Math.floor(value))
    : null;
}

function errorText(data: Fields): string {
  return typeof data.error === "string" ? data.error.trim() : "";
}

function toResult(reply: JsonReply, verb: "fetch" | "push"): PreferencesReadResult {
  if (reply.ok) return { success: true, envelope: readEnvelope(reply.data) };
  const reason =
    errorText(reply.data) ||
    `preferences ${verb} failed (${reply.status}): ${reply.text || "unknown error"}`;
  return { error: true, status: reply.status, reason };
}

export async function fetchCloudPreferences(
  context: RequestContext,
): Promise<PreferencesReadResult> {
  const reply = await requestJson(context, "fetch", { method: "GET" });
  return "ok" in reply ? toResult(reply, "fetch") : reply;
}

export async function pushCloudPreferences({
  expectedVersion = null,
  preferences,
  ...context
}: RequestContext & {
  expectedVersion?: number | null;
  preferences: Fields;
}): Promise<PreferencesCallResult> {
  const reply = await requestJson(context, "push", {
    method: "PUT",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ expectedVersion: wholeVersion(expectedVersion), preferences }),
  });
  if (!("ok" in reply)) return reply;
  if (reply.status !== 409) return toResult(reply, "push");
  return {
    conflict: true,
    status: 409,
    envelope: readEnvelope(reply.data),
    reason: errorText(reply.data) || "Version conflict.",
  };
}

/** What turns `previous` into `next`, or undefined when they are equal. Lists travel whole. */
export function changedPreferences(previous: unknown, next: unknown): unknown {
  if (JSON.stringify(previous) === JSON.stringify(next)) return undefined;
  if (!isRecord(previous) || !isRecord(next)) return structuredClone(next);
  const patch: Fields = {};
  for (const [key, value] of Object.entries(next)) {
    const change = changedPreferences(previous[key], value);
    if (change !== undefined) patch[key] = change;
  }
  return patch;
}

/** Fields that only another computer changed keep the account's value. */
export function mergePreferenceChanges(current: Fields, patch: unknown): Fields {
  return fieldsOf(simplemerge(current as unknown, patch));
}

async function pullPreferences(config: AppConfig, context: RequestContext) {
  const read = await fetchCloudPreferences(context);
  if (!("success" in read)) {
    const status = "status" in read ? read.status : null;
    const reason = read.reason || "Cloud preferences fetch skipped.";
    return { skipped: true, status, reason, config } as const;
  }
  const merged = applySharedPreferencesToConfig(config, read.envelope.preferences);
  const changed = JSON.stringify(merged) !== JSON.stringify(config);
  return { success: true, changed, config: merged } as const;
}

async function pushPreferences(
  config: AppConfig,
  previous: AppConfig,
  context: RequestContext,
): Promise<CloudSyncOutcome> {
  const patch = changedPreferences(
    getSharedPreferencesFromConfig(previous),
    getSharedPreferencesFromConfig(config),
  );
  if (patch === undefined) return { success: true, changed: false, config };
  const read = await fetchCloudPreferences(context);
  if (!("success" in read)) return read;

  const write = ({ version, preferences }: PreferencesEnvelope) =>
    pushCloudPreferences({
      ...context,
      expectedVersion: version,
      preferences: mergePreferenceChanges(preferences, patch),
    });
  let written = await write(read.envelope);
  let fallbackReason = "Cloud sync failed.";
  if ("conflict" in written) {
    written = await write(written.envelope);
    fallbackReason = "Cloud sync failed after conflict retry.";
  }
  if ("success" in written) {
    const merged = applySharedPreferencesToConfig(config, written.envelope.preferences);
    return { success: true, changed: true, config: merged };
  }
  const status = "status" in written ? written.status : null;
  return { skipped: true, status, reason: written.reason || fallbackReason, config };
}

/** Pulls the account's preferences, or pushes what changed from `previousCfg` to `cfg`. */
export async function syncSharedPreferencesWithCloud({
  cfg,
  previousCfg,
  pushLocal = false,
  ...context
}: RequestContext & {
  cfg: AppConfig;
  previousCfg?: AppConfig;
  pushLocal?: boolean;
}): Promise<CloudSyncOutcome> {
  const config = normalizeConfig(cfg);
  if (!pushLocal) return pullPreferences(config, context);
  if (!previousCfg) {
    return { skipped: true, reason: "Missing previous preferences for safe sync." };
  }
  return pushPreferences(config, previousCfg, context);
}

export function isCurrentConfigRevision(expected: unknown, current: unknown): boolean {
  return Number.isInteger(expected) && expected === current;
}
