import type { AppUpdateState } from "../../../src/shared/cloud/app-update.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { Button } from "../../ui/button.tsx";
import { Progress } from "../../ui/progress.tsx";
import { useAppUpdate } from "../account/app-update-store.ts";
import { SettingsCard } from "../layout/settings-card.tsx";
import { SettingsRow } from "../layout/settings-row.tsx";
import { useIsActivityBusy } from "../state/activity-busy.ts";

function describePhase(state: AppUpdateState | null): string {
  switch (state?.phase) {
    case "checking":
      return "Checking for updates…";
    case "downloading":
      return state.progressPercent === null
        ? "Downloading update…"
        : `Downloading update — ${Math.round(state.progressPercent)}%`;
    case "downloaded":
      return "Update ready to install";
    case "available":
      return `Version ${state.availableVersion ?? "new"} is available`;
    case "up-to-date":
      return "Tovrin is up to date";
    case "error":
      return "Update check failed";
    default:
      return "Updates are available for installed builds";
  }
}

function describeDetails(state: AppUpdateState | null, isInUse: boolean): string {
  if (state?.canInstall && isInUse) return "Finish the current recording or processing first.";
  if (state?.message) return state.message;
  if (state?.lastCheckedAt)
    return `Last checked ${new Date(state.lastCheckedAt).toLocaleString()}.`;
  return "Tovrin checks for updates in the background after startup.";
}

async function run(action: () => Promise<unknown>): Promise<void> {
  try {
    await action();
  } catch (error) {
    console.warn("App update action failed:", errorMessage(error));
  }
}

export function SoftwareUpdatesCard() {
  const { state, check, install, openReleaseNotes } = useAppUpdate();
  const isBusy = state?.phase === "checking" || state?.phase === "downloading";
  const isInUse = useIsActivityBusy();
  const percent = state?.phase === "downloading" ? state.progressPercent : null;
  return (
    <SettingsCard title="Software updates">
      <SettingsRow
        title="Current version"
        description="Installed builds download stable updates in the background."
        control={
          <span className="text-sm tabular-nums">{state?.currentVersion ?? "Checking…"}</span>
        }
      />
      <SettingsRow
        title={describePhase(state)}
        description={describeDetails(state, isInUse)}
        control={
          <div className="flex gap-2">
            {(state?.availableVersion || state?.phase === "downloaded") && (
              <Button variant="ghost" onClick={() => run(openReleaseNotes)}>
                What’s new
              </Button>
            )}
            {state?.canCheck && (
              <Button variant="outline" outOfUse={isBusy} onClick={() => run(check)}>
                {state.phase === "error" ? "Retry" : "Check for updates"}
              </Button>
            )}
            {state?.canInstall && (
              <Button outOfUse={isInUse} onClick={() => run(install)}>
                Restart to update
              </Button>
            )}
          </div>
        }
      >
        {percent !== null && (
          <Progress value={percent} aria-label={`Update download ${Math.round(percent)}%`} />
        )}
      </SettingsRow>
    </SettingsCard>
  );
}
