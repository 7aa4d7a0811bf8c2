import { errorMessage } from "../../shared/errors/error-message.ts";
import type { ModelInstallProgress } from "../../shared/models/model-status.ts";
import { type ModelManifest, totalBytesOf } from "./model-manifest.ts";

const PROGRESS_EMIT_INTERVAL_MS = 100;
const MAX_RUNNING_PCT = 99;

export type InstallListener = (progress: ModelInstallProgress) => void;

export type ActiveInstall = {
  listeners: Set<InstallListener>;
  latest: ModelInstallProgress | null;
  finished: Promise<ModelInstallProgress>;
};

type RunningPhase = "downloading" | "verifying" | "installing";

/** Turns the bytes of single files into the progress of the whole. */
export function createInstallProgressReport(
  install: ActiveInstall,
  manifest: ModelManifest,
  stagedBytes: ReadonlyMap<string, number>,
) {
  const { modelId, version } = manifest;
  const totalBytes = totalBytesOf(manifest);
  const counts = new Map(stagedBytes);
  let sent = { phase: "", atMs: 0 };

  function publish(progress: ModelInstallProgress): ModelInstallProgress {
    install.latest = progress;
    const now = performance.now();
    const isEnd = progress.state === "ready" || progress.state === "failed";
    const isDue = now - sent.atMs >= PROGRESS_EMIT_INTERVAL_MS;
    if (!isEnd && !isDue && progress.phase === sent.phase) return progress;
    sent = { phase: progress.phase, atMs: now };
    for (const listener of install.listeners) tellListener(listener, progress);
    return progress;
  }

  return {
    running(phase: RunningPhase, file: string, fileBytes = counts.get(file) ?? 0): void {
      counts.set(file, fileBytes);
      const downloadedBytes = [...counts.values()].reduce((sum, count) => sum + count, 0);
      const pct = Math.min(MAX_RUNNING_PCT, Math.floor((downloadedBytes * 100) / totalBytes));
      const at = { modelId, version, file, pct, downloadedBytes, totalBytes };
      publish({ state: phase, phase, ...at });
    },
    ready: () =>
      publish({
        state: "ready",
        phase: "ready",
        modelId,
        version,
        file: "",
        pct: 100,
        downloadedBytes: totalBytes,
        totalBytes,
      }),
    failed: (phase: string, file: string, error: string) =>
      publish({
        state: "failed",
        phase,
        modelId,
        version,
        file,
        pct: 0,
        downloadedBytes: 0,
        totalBytes,
        error,
      }),
  };
}

export type InstallProgressReport = ReturnType<typeof createInstallProgressReport>;

export function tellListener(
  listener: InstallListener | undefined,
  progress: ModelInstallProgress,
): void {
  try {
    listener?.(progress);
  } catch (error) {
    console.warn("[models] a progress listener failed:", errorMessage(error));
  }
}
