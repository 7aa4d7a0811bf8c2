import type { AppUpdateState } from "../../../src/shared/cloud/app-update.ts";
import { Button } from "../../ui/button.tsx";
import { WINDOW_TOP } from "../layout/window-top.ts";
import { useIsActivityBusy } from "../state/activity-busy.ts";
import { useAppUpdate } from "./app-update-store.ts";

function describeProgress({ phase, progressPercent, message }: AppUpdateState): string {
  if (phase === "downloading") return ` Downloading ${progressPercent ?? 0}%.`;
  if (phase === "error") return ` ${message || "Please try again."}`;
  if (phase === "downloaded") return " Finish any recording before restarting.";
  return "";
}

/** Over every view while this version is too old for the cloud service. */
export function AppUpdateBanner() {
  const { state, check, install } = useAppUpdate();
  const isInUse = useIsActivityBusy();
  if (!state?.updateRequired) return null;
  const isBusy = state.phase === "checking" || state.phase === "downloading";
  const isDownloaded = state.phase === "downloaded";
  const label = isDownloaded ? "Restart and update" : isBusy ? "Updating…" : "Update Tovrin";
  return (
    <div
      role="alert"
      className={`flex shrink-0 items-center justify-between gap-4 bg-primary py-2 text-primary-foreground text-sm ${WINDOW_TOP}`}
    >
      <p className="tabular-nums">
        Update Tovrin to continue using cloud features. Offline features remain available.
        {/* Each percent would be read out, with the whole sentence. */}
        <span aria-live={state.phase === "downloading" ? "off" : undefined}>
          {describeProgress(state)}
        </span>
      </p>
      {state.phase !== "unsupported" && (
        <Button
          variant="secondary"
          size="sm"
          className="focus-visible:outline-primary-foreground"
          outOfUse={isBusy || (isDownloaded && isInUse)}
          onClick={() => void (isDownloaded ? install() : check())}
        >
          {label}
        </Button>
      )}
    </div>
  );
}
