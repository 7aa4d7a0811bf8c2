import { runtimeState, setRuntimeField } from "../../../src/shared/engine/runtime-adapter.ts";
import { getUserFacingError } from "../../../src/shared/errors/user-facing-error.ts";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { getDestination, showRuntimeToast } from "../pill/toasts.ts";

const REFRESH_BEFORE_EXPIRY_MS = 600_000;
const PREFLIGHT_INTERVAL_MS = 30_000;
const ACCOUNT_REFRESH_INTERVAL_MS = 30_000;
const TOAST_DURATION_MS = 4000;

let preflight: Promise<boolean> | null = null;
let lastPreflightAtMs = Number.NEGATIVE_INFINITY;
let lastAccountRefreshAtMs = Number.NEGATIVE_INFINITY;
let isRefreshingAccount = false;

function isTokenNearExpiry(): boolean {
  const { isAuthenticated, entitlements, tokenExpiresAt } = runtimeState.authState;
  if (!isAuthenticated || !entitlements.cloudAccess) return false;
  const expiresAtMs = Date.parse(tokenExpiresAt ?? "");
  return !(expiresAtMs - Date.now() > REFRESH_BEFORE_EXPIRY_MS);
}

async function refreshSignIn(onTraceStage?: (stage: TraceDetail) => void): Promise<boolean> {
  const startedAtMs = Date.now();
  let success = false;
  try {
    const answer = await bridge().authRefreshPreflight();
    success = answer.success;
    if (answer.success && answer.authState) setRuntimeField("authState", answer.authState);
  } catch {
    // The upload refreshes the sign-in itself when it has to.
  }
  const completedAtMs = Date.now();
  onTraceStage?.({
    name: "desktop_cloud_auth_preflight",
    startedAt: new Date(startedAtMs).toISOString(),
    completedAt: new Date(completedAtMs).toISOString(),
    durationMs: completedAtMs - startedAtMs,
  });
  return success;
}

/** Renews a sign-in that would run out while the user speaks. Nothing when there is no need. */
export function kickOffAuthRefreshPreflight({
  onTraceStage,
}: {
  onTraceStage?: (stage: TraceDetail) => void;
} = {}): Promise<boolean> | undefined {
  if (!isTokenNearExpiry()) return undefined;
  if (preflight) return preflight;
  if (Date.now() - lastPreflightAtMs < PREFLIGHT_INTERVAL_MS) return undefined;
  lastPreflightAtMs = Date.now();
  preflight = refreshSignIn(onTraceStage).finally(() => {
    preflight = null;
  });
  return preflight;
}

const POLICY_CODES = [
  "quota_temporarily_reserved",
  "quota_exhausted",
  "tier_locked",
  "feature_disabled",
];

const POLICY_WORDS: [code: string, words: RegExp][] = [
  ["quota_exhausted", /quota exhausted|limit reached/],
  ["tier_locked", /not available on the current tier|upgrade to unlock/],
  ["feature_disabled", /feature disabled/],
];

function findPolicyCode(failure: unknown): string {
  const { code } = Object(failure) as { code?: unknown };
  if (typeof code === "string" && POLICY_CODES.includes(code)) return code;
  const text = (failure instanceof Error ? failure.message : String(failure ?? "")).toLowerCase();
  return POLICY_WORDS.find(([, words]) => words.test(text))?.[0] ?? "";
}

export const isAccountLimit = (failure: unknown): boolean => findPolicyCode(failure) !== "";

/** Explains a refusal that comes from the account's plan; false when the failure is another one. */
export function maybeShowAccountLimitToast(
  failure: unknown,
  { modeLabel = "" }: { modeLabel?: string } = {},
): boolean {
  const code = findPolicyCode(failure);
  if (!code) return false;
  const operation = `${modeLabel.trim() || "This feature"} account limit`;
  const error = getUserFacingError({ code, message: code }, { operation });
  showRuntimeToast({
    title: error.title,
    message: error.message,
    variant: "warning",
    durationMs: TOAST_DURATION_MS,
    diagnosticText: error.diagnosticText,
    // Where the text had to be copied, that notice would take its place.
    comesBackUntilRead: true,
    destination: getDestination(error),
  });
  return true;
}

/** Shows what the last request used up, without asking after each one. Never fails. */
export async function refreshAccountAfterCloudSuccess(): Promise<void> {
  const isDue = Date.now() - lastAccountRefreshAtMs >= ACCOUNT_REFRESH_INTERVAL_MS;
  if (!isDue || isRefreshingAccount || !runtimeState.authState.isAuthenticated) return;
  lastAccountRefreshAtMs = Date.now();
  isRefreshingAccount = true;
  try {
    const answer = await bridge().accountGet();
    if (answer.success && answer.authState) setRuntimeField("authState", answer.authState);
  } catch {
    // The next success asks again.
  } finally {
    isRefreshingAccount = false;
  }
}
