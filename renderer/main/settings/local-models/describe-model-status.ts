import type { ModelStatusAnswer } from "../../../../src/shared/models/model-status.ts";
import type { LocalModelDownloadState, LocalModelUiStatus } from "../settings-ui-store.ts";
import {
  formatModelBytes,
  formatModelProgressLabel,
  normalizeModelProgress,
} from "./model-progress.ts";

export interface ModelTexts {
  ready: string;
  readyButton: string;
  missing: string;
  missingButton: string;
}

export const FILE_TEXTS: ModelTexts = {
  ready: "Downloaded",
  readyButton: "Downloaded",
  missing: "Not downloaded",
  missingButton: "Download",
};

const RUNNING: readonly string[] = ["downloading", "verifying", "installing"];

const IDLE = { busy: false, progressVisible: false, progressPct: 0, progressLabel: "" };

/** What a card shows of a model. */
export interface ShownModel {
  text: string;
  state: LocalModelUiStatus["state"];
  download: LocalModelDownloadState;
}

export function describeModelProgress(
  given: Parameters<typeof normalizeModelProgress>[0],
): ShownModel {
  const progress = normalizeModelProgress(given);
  const text = formatModelProgressLabel(progress);
  const download = {
    busy: true,
    buttonLabel: "Downloading...",
    progressVisible: true,
    progressPct: progress.pct,
    progressLabel: text,
  };
  return { text, state: "downloading", download };
}

export function describeModelStatus(
  answer: ModelStatusAnswer,
  texts: ModelTexts = FILE_TEXTS,
): ShownModel {
  const idle = (text: string, state: ShownModel["state"], buttonLabel: string): ShownModel => ({
    text,
    state,
    download: { ...IDLE, buttonLabel },
  });
  const missing = idle(texts.missing, "missing", texts.missingButton);
  if (answer.error !== undefined) return missing;
  if (answer.downloaded && !RUNNING.includes(answer.state))
    return idle(texts.ready, "ready", texts.readyButton);
  if (answer.updateAvailable) return idle("Update available", "update", "Update");
  if (answer.repairRequired) return idle("Needs repair", "repair", "Repair");
  if (answer.state === "paused") {
    const percent = Math.min(99, Math.max(0, Math.floor(answer.progressPct) || 0));
    const paused = idle(`Download paused (${percent}%)`, "missing", "Resume download");
    if (percent === 0) return paused;
    const sizes = `${formatModelBytes(answer.downloadedBytes)} of ${formatModelBytes(answer.totalBytes)}`;
    const progress = { progressVisible: true, progressPct: percent };
    const progressLabel = `${sizes} (${percent}%)`;
    return { ...paused, download: { ...paused.download, ...progress, progressLabel } };
  }
  return answer.state === "not-installed" || answer.state === "ready"
    ? missing
    : describeModelProgress(answer);
}

export const UNKNOWN_STATUS: ShownModel = {
  text: "Status unknown",
  state: "missing",
  download: { ...IDLE, buttonLabel: "Try again" },
};
