import type { AccountProfile } from "../../shared/cloud/account.ts";
import {
  ACCOUNT_SERVICE_PATHS,
  type ApiTokenGrant,
  type CloudErrorBody,
  type SessionProfile,
  type SignInCodeExchange,
  type SignInGrant,
} from "../../shared/cloud/protocol.ts";
import { combineUrl } from "../../shared/cloud/service-address.ts";
import { parseJsonSafe } from "../../shared/parse-json-safe.ts";
import type { RuntimePolicy } from "../../shared/settings/runtime-policy.ts";
import { electronNetFetch } from "../cloud/cloud-fetch.ts";

const REQUEST_TIMEOUT_MS = 10_000;
/** Whatever the service says, it is not asked for tokens in a tight loop. */
const MIN_TOKEN_LIFETIME_MS = 2_000;
const MAX_TOKEN_LIFETIME_MS = 24 * 60 * 60_000;
const INCOMPLETE_ANSWER = "The account service sent an incomplete answer.";

export class AccountServiceError extends Error {
  override readonly name = "AccountServiceError";
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** The calls that sign a user in and out and tell who it is. No token ever enters an error. */
export function createAccountService(policy: RuntimePolicy) {
  const { authBase } = policy.auth.tovauth;

  async function call(address: string, method: string, token: string, body?: object) {
    const response = await electronNetFetch(address, {
      method,
      headers: {
        accept: "application/json",
        ...(token ? { Authorization: `Bearer ${token}` } : {}),
        ...(body ? { "content-type": "application/json" } : {}),
      },
      ...(body ? { body: JSON.stringify(body) } : {}),
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
    const answer = parseJsonSafe(await response.text());
    if (!response.ok) throw new AccountServiceError(response.status, errorText(response, answer));
    return answer;
  }

  return {
    async redeemCode(exchange: SignInCodeExchange): Promise<string> {
      const address = combineUrl(authBase, ACCOUNT_SERVICE_PATHS.verifyCode);
      const grant = (await call(address, "POST", "", exchange)) as SignInGrant | null;
      return requireToken(grant?.sessionToken);
    },
    async issueApiToken(sessionToken: string): Promise<ApiTokenGrant> {
      const address = combineUrl(authBase, ACCOUNT_SERVICE_PATHS.apiToken);
      const grant = (await call(address, "POST", sessionToken)) as ApiTokenGrant | null;
      const lifetimeMs = Math.max(Number(grant?.lifetimeMs) || 0, MIN_TOKEN_LIFETIME_MS);
      return {
        token: requireToken(grant?.token),
        lifetimeMs: Math.min(lifetimeMs, MAX_TOKEN_LIFETIME_MS),
      };
    },
    async readProfile(sessionToken: string): Promise<SessionProfile> {
      const address = combineUrl(authBase, ACCOUNT_SERVICE_PATHS.sessionProfile);
      const profile = (await call(address, "GET", sessionToken)) as SessionProfile | null;
      return {
        userId: requireText(profile?.userId),
        displayName: textOrEmpty(profile?.displayName),
        tier: textOrEmpty(profile?.tier),
      };
    },
    async signOut(sessionToken: string): Promise<void> {
      await call(combineUrl(authBase, ACCOUNT_SERVICE_PATHS.signOut), "POST", sessionToken);
    },
    async readAccount(apiToken: string): Promise<AccountProfile> {
      const { baseUrl, endpoints } = policy.cloud;
      if (!baseUrl || !endpoints.account) {
        throw new Error("Cloud account endpoint is not configured.");
      }
      const address = combineUrl(baseUrl, endpoints.account);
      const profile = await call(address, "GET", apiToken);
      if (isAccountProfile(profile)) return profile;
      throw new Error(INCOMPLETE_ANSWER);
    },
  };
}

function requireText(value: unknown): string {
  if (typeof value === "string" && value) return value;
  throw new Error(INCOMPLETE_ANSWER);
}

/** What no header can carry would be refused with an error that quotes it. */
function requireToken(value: unknown): string {
  const token = requireText(value);
  if (/^[\x21-\x7e]+$/.test(token)) return token;
  throw new Error("The account service sent an unusable token.");
}

const textOrEmpty = (value: unknown): string => (typeof value === "string" ? value : "");

/** Pages read all of this without asking whether it is there. */
function isAccountProfile(answer: unknown): answer is AccountProfile {
  const { tier, usage, resetAt, referral } = (answer ?? {}) as Partial<AccountProfile>;
  const texts = [tier, resetAt, referral?.shareUrl];
  const figures = [
    usage?.cloudDictation?.usedWords,
    usage?.copilot?.usedUses,
    usage?.cloudMeetings?.usedSeconds,
  ];
  const limits = [
    usage?.cloudDictation?.limitWords,
    usage?.copilot?.limitUses,
    usage?.cloudMeetings?.limitSeconds,
  ];
  return (
    texts.every((text) => typeof text === "string") &&
    figures.every(Number.isFinite) &&
    limits.every((limit) => limit === null || Number.isFinite(limit))
  );
}

function errorText(response: Response, answer: unknown): string {
  const { error, message } = (answer ?? {}) as CloudErrorBody;
  const text = error ?? message;
  return typeof text === "string" && text
    ? text
    : `The account service refused (${response.status}).`;
}
