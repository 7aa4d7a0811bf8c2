import {
  type EntitlementKey,
  type PublicAuthState,
  signedOutAuthState,
} from "../../shared/cloud/account.ts";
import { CLIENT_PROTOCOL_VERSION, CLOUD_HEADERS } from "../../shared/cloud/protocol.ts";
import type { OperationFailure } from "../../shared/ipc/operation-result.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";

/** Handlers may run in a context that has no account at all. */
type AccountContext = Partial<
  Pick<IpcHandlerContext, "getAuthState" | "getCloudAuthHeaders" | "refreshAuth">
>;

export function getAuthState(ctx: AccountContext): PublicAuthState {
  return ctx.getAuthState?.() ?? signedOutAuthState();
}

export function hasEntitlement(ctx: AccountContext, key: EntitlementKey): boolean {
  return getAuthState(ctx).entitlements?.[key] === true;
}

export function denyFeature(message?: unknown): OperationFailure {
  const text = typeof message === "string" ? message.trim() : "";
  return { success: false, error: text || "Sign in to use this app." };
}

export function denyModelCheck(): OperationFailure & { outcome: "check-failed" } {
  return { ...denyFeature(), outcome: "check-failed" };
}

export function resolveCloudAuthHeaders(
  ctx: AccountContext,
  right?: EntitlementKey,
): Record<string, string> {
  const headers = ctx.getCloudAuthHeaders?.(right) ?? {};
  return {
    ...(headers.Authorization ? headers : {}),
    [CLOUD_HEADERS.protocolVersion]: String(CLIENT_PROTOCOL_VERSION),
  };
}

/** Null when there is nothing to refresh or it failed. */
export async function refreshCloudAuth(ctx: AccountContext): Promise<PublicAuthState | null> {
  try {
    return (await ctx.refreshAuth?.()) ?? null;
  } catch {
    return null;
  }
}

export function isUnauthorizedHttpStatus(value: unknown): boolean {
  return Number(value) === 401;
}

/** Sends once more, under a new token, what the service refused as unauthorised. */
export async function runWithCloudAuthRetry(
  ctx: AccountContext,
  send: () => Promise<Response>,
): Promise<Response> {
  const response = await send();
  if (!isUnauthorizedHttpStatus(response.status)) return response;
  const refreshed = await refreshCloudAuth(ctx);
  return refreshed?.isAuthenticated ? send() : response;
}
