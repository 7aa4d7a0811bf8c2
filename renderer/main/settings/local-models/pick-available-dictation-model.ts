import type { ModelStatusAnswer } from "../../../../src/shared/models/model-status.ts";

const BUSY_STATES: readonly string[] = ["downloading", "verifying", "installing"];

const isWorthKeeping = (status: ModelStatusAnswer) =>
  status.downloaded ||
  ("state" in status &&
    (status.updateAvailable || status.repairRequired || BUSY_STATES.includes(status.state)));

/** The preferred model unless nothing is there of it, while another one could be used at once. */
export async function pickAvailableDictationModel({
  preferredModel,
  modelIds,
  getStatus,
}: {
  preferredModel: string;
  modelIds: readonly string[];
  getStatus: (modelId: string) => Promise<ModelStatusAnswer>;
}): Promise<string> {
  if (isWorthKeeping(await getStatus(preferredModel))) return preferredModel;
  for (const modelId of modelIds) {
    if (modelId !== preferredModel && (await getStatus(modelId)).downloaded) return modelId;
  }
  return preferredModel;
}
