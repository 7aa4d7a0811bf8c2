// What pages are told about a local model's files.

/** One event of an install, and its outcome. */
export type ModelInstallProgress = {
  state: "downloading" | "verifying" | "installing" | "ready" | "failed";
  phase: string;
  modelId: string;
  version: string;
  /** The file at work; empty when there is none. */
  file: string;
  pct: number;
  downloadedBytes: number;
  totalBytes: number;
  error?: string;
  label?: string;
};

type ModelInstallState =
  "ready" | "paused" | "not-installed" | "downloading" | "verifying" | "installing";

export type ModelInstallStatus = {
  downloaded: boolean;
  state: ModelInstallState;
  phase: string;
  modelId: string;
  version: string;
  file: string;
  downloadedBytes: number;
  totalBytes: number;
  pct: number;
  updateAvailable: boolean;
  repairRequired: boolean;
  installedVersion: string;
};

/** An earlier version hears, too. */
export const canHear = ({
  downloaded,
  updateAvailable,
}: Pick<ModelInstallStatus, "downloaded" | "updateAvailable">): boolean =>
  downloaded || updateAvailable;

/** A model as settings pages show it. */
export type LocalModelStatus = ModelInstallStatus & {
  /** The same as `pct`. */
  progressPct: number;
  directory?: string;
  modelSize?: string;
  runtime?: string;
  displayName?: string;
};

export type ModelStatusAnswer =
  | (LocalModelStatus & { error?: never })
  /** Nobody is signed in, or the files can't be read. */
  | { downloaded: false; modelId?: string; modelSize?: string; error: string };

type ModelInspectionOutcome =
  "healthy" | "update-available" | "repair-needed" | "not-installed" | "check-failed";

export type ModelInspection = { outcome: ModelInspectionOutcome; error?: string };

export type ModelCheckAnswer =
  | ({ success: true } & ModelInspection)
  | { success: false; outcome: "check-failed"; error: string };

export type ModelDownloadAnswer =
  | ({ success: true } & (ModelInstallProgress | ModelInstallStatus))
  | { success: false; state?: "failed"; error: string };

export type ModelRemovalAnswer =
  { success: true; removed: true; directory: string } | { success: false; error: string };
