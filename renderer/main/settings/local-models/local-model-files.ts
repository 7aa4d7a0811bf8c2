import { useRef, useState } from "react";
import { toast } from "sonner";
import { errorMessage } from "../../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import {
  LOCAL_CLEANUP_MODEL_CATALOG,
  LOCAL_DICTATION_MODEL_CATALOG,
  type LocalModelCatalogEntry,
} from "../../../../src/shared/models/local-model-catalog.ts";
import { useSettingsUiStore } from "../settings-ui-store.ts";
import { downloadLocalModel, refreshLocalModel } from "./local-model-status.ts";

export interface ModelTarget {
  kind: "dictation" | "cleanup";
  model: Pick<LocalModelCatalogEntry, "id" | "label" | "sizeLabel" | "description">;
}

export type ModelFilesDialog =
  | { about: "check"; target: ModelTarget; phase: "checking" | "healthy" | "damaged" }
  | { about: "removal"; target: ModelTarget };

/** A result that flashes by is not believed. */
const MIN_MODEL_CHECK_DURATION_MS = 450;

export function createModelTarget(kind: ModelTarget["kind"], modelId = ""): ModelTarget {
  if (kind === "cleanup") return { kind, model: LOCAL_CLEANUP_MODEL_CATALOG };
  const known = LOCAL_DICTATION_MODEL_CATALOG.find(({ id }) => id === modelId);
  const unknown = {
    id: modelId,
    label: "the dictation model",
    sizeLabel: "the model files",
    description: "",
  };
  return { kind, model: known ?? unknown };
}

const isSelected = ({ kind, model }: ModelTarget) =>
  kind === "cleanup" || useSettingsUiStore.getState().transcriptionSettings.localModel === model.id;

async function removeFiles({ kind, model }: ModelTarget): Promise<boolean> {
  let failure = "";
  try {
    const answer = await (kind === "cleanup"
      ? bridge().removeLocalCleanupModel()
      : bridge().removeLocalTranscriptionModel(model.id));
    if (!answer.success) failure = answer.error || "Tovrin could not remove the model.";
  } catch (error) {
    failure = errorMessage(error);
  }
  if (failure) toast.error(failure);
  else await refreshLocalModel(kind, model.id);
  return !failure;
}

async function checkFiles({ kind, model }: ModelTarget) {
  const [answer] = await Promise.all([
    (kind === "cleanup"
      ? bridge().checkLocalCleanupModel()
      : bridge().checkLocalTranscriptionModel(model.id)
    ).catch((error) => ({ outcome: "check-failed" as const, error: errorMessage(error) })),
    new Promise((resolve) => setTimeout(resolve, MIN_MODEL_CHECK_DURATION_MS)),
  ]);
  return answer;
}

/** Checks, removes and replaces a model's files, and says which dialog shows meanwhile. */
export function useModelFiles() {
  const [dialog, setDialog] = useState<ModelFilesDialog | null>(null);
  const runningCheck = useRef<ModelTarget | null>(null);

  const close = () => {
    runningCheck.current = null;
    setDialog(null);
  };

  const check = async (target: ModelTarget) => {
    if (runningCheck.current) return;
    runningCheck.current = target;
    setDialog({ about: "check", target, phase: "checking" });
    const { outcome, error } = await checkFiles(target);
    // Whoever closed the dialog, or chose another model, doesn't want to know any more.
    if (runningCheck.current !== target) return;
    runningCheck.current = null;
    if (!isSelected(target)) return setDialog(null);
    if (outcome === "healthy" || outcome === "repair-needed" || outcome === "update-available") {
      const phase = outcome === "healthy" ? "healthy" : "damaged";
      return setDialog({ about: "check", target, phase });
    }
    setDialog(null);
    if (outcome === "not-installed") {
      refreshLocalModel(target.kind, target.model.id);
      toast.error(`${target.model.label} is not downloaded.`);
    } else toast.error(error || "Tovrin could not verify the model files.");
  };

  return {
    dialog,
    close,
    check,
    askForRemoval: (target: ModelTarget) => setDialog({ about: "removal", target }),
    async remove(target: ModelTarget) {
      close();
      if (!(await removeFiles(target))) return;
      toast.success(`${target.model.label} was removed from this computer.`);
    },
    downloadAgain(target: ModelTarget) {
      close();
      downloadLocalModel(target.kind, target.model.id, { again: true });
    },
    /** Of a download that was broken off. */
    async deleteDownload(target: ModelTarget) {
      if (await removeFiles(target)) toast.success("The unfinished download was deleted.");
    },
  };
}
