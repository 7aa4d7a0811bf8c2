import { unsupportedAppUpdateState } from "../../shared/cloud/app-update.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { denyFeature } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";

export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.handle(
    "app-update-get-state",
    () => ctx.appUpdater?.getState() ?? unsupportedAppUpdateState(),
  );
  registry.handle("app-update-check", () => ctx.appUpdater?.check() ?? unsupportedAppUpdateState());
  registry.handle(
    "app-update-install",
    () => ctx.appUpdater?.install() ?? denyFeature("App updates are unavailable."),
  );
  registry.handle("app-update-open-release-notes", async () => {
    try {
      const opened = await ctx.appUpdater?.openReleaseNotes();
      return opened ?? denyFeature("Release notes are unavailable.");
    } catch (error) {
      return denyFeature(errorMessage(error));
    }
  });
}
