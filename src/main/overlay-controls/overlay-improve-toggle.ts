import { errorMessage } from "../../shared/errors/error-message.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import {
  getEffectiveOverlayImproveWritingEnabled,
  getImproveWritingPreferencesFromConfig,
} from "../../shared/settings/improve-writing.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import { hasEntitlement } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { getLocalCleanupModelStatus } from "../models/cleanup-model.ts";
import { persistLocalConfig } from "../settings/persist-settings.ts";

interface OverlayImproveCapability {
  available: boolean;
  engine: "cloud" | "local";
  reason: string;
}

/** What the user wants, also while no rewrite is possible. */
let improveEnabled = false;

export function setOverlayImproveEnabled(value: boolean): void {
  improveEnabled = value;
}

function getOverlayImproveCapability(ctx: IpcHandlerContext): OverlayImproveCapability {
  const isLocal = ctx.getConfig().routing.transcription.mode === "local";
  // Whoever may not use the cloud dictates on this computer, whatever the settings say.
  if (!isLocal && hasEntitlement(ctx, "cloudAccess")) {
    return { available: true, engine: "cloud", reason: "" };
  }
  const available = getLocalCleanupModelStatus().downloaded;
  const reason = available ? "" : "Download Tovrin Cleanup in Settings to enable AI rewrite.";
  return { available, engine: "local", reason };
}

function changeImproveEnabled(ctx: IpcHandlerContext, value: boolean): void {
  improveEnabled = value;
  if (!getOverlayImproveCapability(ctx).available) return;
  const config = ctx.getConfig();
  const { startMode, lastSelection } = getImproveWritingPreferencesFromConfig(config);
  // The engine repeats the flag at the end of every recording.
  if (startMode !== "remember" || lastSelection === improveEnabled) return;
  const improveWriting = { lastSelection: improveEnabled };
  try {
    const next = simplemerge<AppConfig>(config, { modes: { transcription: { improveWriting } } });
    persistLocalConfig(ctx, next);
  } catch (error) {
    console.error("Failed to persist improve writing selection:", errorMessage(error));
  }
}

export function registerImproveToggle(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  setOverlayImproveEnabled(getEffectiveOverlayImproveWritingEnabled(ctx.getConfig()));
  ctx.isRewrittenHere = () => {
    const { available, engine } = getOverlayImproveCapability(ctx);
    return improveEnabled && available && engine === "local";
  };
  registry.on("overlay-set-transcription-improve-enabled", (_sender, value) =>
    changeImproveEnabled(ctx, value),
  );
  registry.handle(
    "overlay-get-transcription-improve-enabled",
    () => improveEnabled && getOverlayImproveCapability(ctx).available,
  );
  registry.handle("overlay-get-transcription-improve-capability", () =>
    getOverlayImproveCapability(ctx),
  );
}
