import { errorMessage } from "../../shared/errors/error-message.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { denyFeature, getAuthState } from "./cloud-auth.ts";

export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.handle("auth-get-state", () => getAuthState(ctx));

  registry.handle("auth-sign-in", () =>
    answerOrDeny(async () => {
      if (!ctx.signIn) return denyFeature("Desktop sign-in is not configured.");
      const authState = await ctx.signIn();
      return { success: true, authState, config: ctx.getConfig() };
    }),
  );

  registry.handle("auth-refresh", () =>
    answerOrDeny(async () => {
      const authState = await ctx.refreshAuth();
      return { success: true, authState, config: ctx.getConfig() };
    }),
  );

  registry.handle("account-get", () =>
    answerOrDeny(async () => ({ success: true, authState: await ctx.syncAccountProfile() })),
  );

  registry.handle("account-stats-get", () =>
    answerOrDeny(async () => {
      if (!ctx.getAccountStats) return denyFeature("Account stats are not configured.");
      return { success: true, stats: await ctx.getAccountStats() };
    }),
  );

  registry.handle("auth-refresh-preflight", () =>
    answerOrDeny(async () => ({ success: true, authState: ctx.preflightAuthRefresh() })),
  );

  registry.handle("auth-ensure-fresh", (_sender, options) =>
    answerOrDeny(async () => ({ success: true, ...(await ctx.ensureFreshCloudAuth(options)) })),
  );

  registry.handle("auth-sign-out", () =>
    answerOrDeny(async () => {
      if (!ctx.signOut) return denyFeature("Desktop sign-out is not configured.");
      return { success: true, authState: await ctx.signOut() };
    }),
  );
}

async function answerOrDeny<Answer>(run: () => Promise<Answer>) {
  try {
    return await run();
  } catch (error) {
    return denyFeature(errorMessage(error));
  }
}
