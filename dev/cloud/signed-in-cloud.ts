import { createAuthManager } from "../../src/main/account/auth-manager.ts";
import type { IpcHandlerContext } from "../../src/main/app/handler-context.ts";
import * as cloudProxy from "../../src/main/cloud/cloud-proxy-handlers.ts";
import * as executionGateway from "../../src/main/cloud/execution-gateway.ts";
import { registerRealtimeSocketHost } from "../../src/main/cloud/realtime-socket-host.ts";
import { createPlainRegistry } from "./plain-registry.ts";
import * as plainShell from "./plain-shell.ts";
import { runtimePolicyFor, signInPageUser } from "./plain-user.ts";
import { startDevCloud } from "./server.ts";

/** The service, and the controller's whole way to it for somebody who is signed in. */
export async function startSignedInCloud(tier: "free" | "pro" = "free") {
  const cloud = await startDevCloud({ port: 0 });
  plainShell.shell.browse = signInPageUser("Ann", tier);
  const runtimePolicy = runtimePolicyFor(cloud);
  const auth = createAuthManager({
    runtimePolicy,
    showMainWindow: () => {},
    onAuthStateChanged: () => {},
  });
  await auth.signIn();
  const shell = createPlainRegistry();
  const ctx = {
    getRuntimePolicy: () => runtimePolicy,
    getAuthState: auth.getAuthState,
    getCloudAuthHeaders: auth.getCloudAuthHeaders,
    ensureFreshCloudAuth: auth.ensureFreshCloudAuth,
    refreshAuth: () => auth.refresh({ force: true }),
    syncAccountProfile: auth.syncAccountProfile,
  } as unknown as IpcHandlerContext;
  executionGateway.register(ctx, shell.registry);
  cloudProxy.register(ctx, shell.registry);
  const sockets = registerRealtimeSocketHost({
    registry: shell.registry,
    getCloudBaseUrl: () => cloud.baseUrl,
  });
  return { cloud, shell, sockets, ctx };
}
