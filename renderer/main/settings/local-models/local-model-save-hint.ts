import type { ProcessingRoute } from "../../../../src/shared/settings/app-config.ts";
import type { LocalModelUiStatus } from "../settings-ui-store.ts";

export interface SaveHint {
  text: string;
  /** The part of the text that leads to the model; empty when nothing is missing. */
  linkLabel: string;
  blocked: boolean;
}

export const NO_SAVE_HINT: SaveHint = Object.freeze({ text: "", linkLabel: "", blocked: false });

interface LocalModelChoice {
  mode: ProcessingRoute;
  savedMode: ProcessingRoute;
  modelState: LocalModelUiStatus["state"];
  modelLabel: string;
  featureLabel: string;
}

/** Says before the save what a choice of "Local" still lacks. */
export function buildLocalModelSaveHint(choice: LocalModelChoice): SaveHint {
  const { mode, savedMode, modelState, modelLabel: model, featureLabel: feature } = choice;
  if (mode !== "local") return NO_SAVE_HINT;
  const isNew = savedMode !== "local";
  const texts: Record<LocalModelUiStatus["state"], string> = {
    ready: isNew
      ? `${feature} will run on this computer using ${model}.`
      : `${feature} will use ${model}.`,
    downloading: `${model} is still downloading. You can save once it finishes.`,
    update: `Update ${model} above, then save.`,
    repair: `${model} has damaged files. Repair it above, then save.`,
    missing: isNew
      ? `Download ${model} above to switch ${feature} to Local.`
      : `Download ${model} above to use it for ${feature}.`,
  };
  const blocked = modelState !== "ready";
  return { text: texts[modelState], linkLabel: blocked ? model : "", blocked };
}
