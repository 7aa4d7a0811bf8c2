import type { ModelInstallProgress } from "../../shared/models/model-status.ts";
import type { InstallListener } from "./install-progress.ts";
import { installVerifiedModel, type PromotionLock } from "./model-installer.ts";
import type { ModelLocation } from "./model-staging.ts";

export type ModelDownloadOptions = {
  withPromotionLock?: PromotionLock;
  /** Though it is there: it may not work. It stays until the new one can take its place. */
  again?: boolean;
};

/** Installs a model for a page that shows how far it is; rejects with all that is known of a failure. */
export async function downloadModel(
  location: ModelLocation,
  onProgress: InstallListener,
  { label, readyLabel }: { label: string; readyLabel: string },
  options: ModelDownloadOptions = {},
): Promise<ModelInstallProgress> {
  const outcome = await installVerifiedModel({
    ...location,
    ...options,
    onProgress: (progress) => onProgress({ ...progress, label: `${progress.state}: ${label}` }),
  });
  if (outcome.state !== "ready") throw Object.assign(new Error(outcome.error), outcome);
  onProgress({ ...outcome, label: readyLabel });
  return outcome;
}
