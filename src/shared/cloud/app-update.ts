type AppUpdatePhase =
  | "unsupported"
  | "idle"
  | "checking"
  | "available"
  | "downloading"
  | "downloaded"
  | "up-to-date"
  | "error";

export type AppUpdateState = {
  phase: AppUpdatePhase;
  installationType: "packaged" | "unsupported";
  currentVersion: string;
  availableVersion: string | null;
  progressPercent: number | null;
  transferredBytes: number | null;
  totalBytes: number | null;
  releaseDate: string | null;
  lastCheckedAt: string | null;
  canCheck: boolean;
  canInstall: boolean;
  message: string | null;
  updateRequired: boolean;
  minimumVersion: string | null;
};

export function unsupportedAppUpdateState(currentVersion = "0.0.0"): AppUpdateState {
  return {
    phase: "unsupported",
    installationType: "unsupported",
    currentVersion,
    availableVersion: null,
    progressPercent: null,
    transferredBytes: null,
    totalBytes: null,
    releaseDate: null,
    lastCheckedAt: null,
    canCheck: false,
    canInstall: false,
    message: "App updates are unavailable in this installation.",
    updateRequired: false,
    minimumVersion: null,
  };
}
