import type {
  ModelInstallProgress,
  ModelInstallStatus,
} from "../../../../src/shared/models/model-status.ts";

/** How far a download is, in figures that can be shown as they are. */
interface ModelProgressView {
  state: ModelInstallProgress["state"] | ModelInstallStatus["state"];
  downloadedBytes: number;
  /** 0 while nobody knows. */
  totalBytes: number;
  pct: number;
}

const UNITS = ["B", "KB", "MB", "GB", "TB"] as const;

export function formatModelBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes < 0) return "0 B";
  let [amount, unit] = [bytes, 0];
  while (amount >= 1000 && unit < UNITS.length - 1) {
    amount /= 1000;
    unit += 1;
  }
  return `${amount.toFixed(unit === 0 || amount >= 10 ? 0 : 1)} ${UNITS[unit]}`;
}

const clamp = (value: number, most: number) => Math.min(most, Math.max(0, value || 0));

export function normalizeModelProgress(
  progress: Pick<ModelInstallStatus, "downloadedBytes" | "totalBytes" | "pct"> &
    Pick<ModelProgressView, "state">,
): ModelProgressView {
  const totalBytes = clamp(progress.totalBytes, Number.MAX_SAFE_INTEGER);
  const downloadedBytes = clamp(progress.downloadedBytes, totalBytes || Number.MAX_SAFE_INTEGER);
  const pct = totalBytes > 0 ? Math.floor((downloadedBytes * 100) / totalBytes) : progress.pct;
  return { state: progress.state, downloadedBytes, totalBytes, pct: clamp(pct, 100) };
}

export function formatModelProgressLabel(progress: ModelProgressView): string {
  const { state, downloadedBytes, totalBytes, pct } = progress;
  if (state === "verifying") return "Verifying download…";
  if (state === "installing") return "Finishing download…";
  if (totalBytes === 0) return state === "ready" ? "Ready" : "Downloading…";
  const [done, total] = [downloadedBytes, totalBytes].map(formatModelBytes);
  return `Downloading ${done} / ${total} (${Math.floor(pct)}%)`;
}
