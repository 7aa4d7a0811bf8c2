import { errorMessage } from "../../shared/errors/error-message.ts";
import { denyFeature } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";

export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.handle("app-update-get-state", () => ctx.appUpdater.getState());
  registry.handle("app-update-check", () => ctx.appUpdater.check());
  registry.handle("app-update-install", () => ctx.appUpdater.install());
  registry.handle("app-update-open-release-notes", async () => {
    try {
      return await ctx.appUpdater.openReleaseNotes();
    } catch (error) {
      return denyFeature(errorMessage(error));
    }
  });
}
