import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import { Alert, AlertDescription, AlertTitle } from "../../../ui/alert.tsx";
import { Button } from "../../../ui/button.tsx";
import { Card } from "../../../ui/card.tsx";
import {
  type AccountStatsLoadState,
  useAccountStatsLoader,
} from "../../account/use-account-stats-loader.ts";
import { SettingsPage } from "../../layout/settings-page.tsx";
import { SettingsSectionPanel } from "../../layout/settings-section-panel.tsx";
import { CardHeading, DescriptionText, HintText, RowTitle } from "../../layout/texts.tsx";
import { useRuntimeStateField } from "../../state/runtime-state.ts";
import { buildStatsCards } from "../account-usage.ts";

const GRID = "grid gap-4 sm:grid-cols-2";

function StatsFailure({ state, onRetry }: { state: AccountStatsLoadState; onRetry: () => void }) {
  return (
    <Alert variant="destructive">
      <AlertTitle>Stats unavailable</AlertTitle>
      <AlertDescription>{state.message}</AlertDescription>
      <div className="flex gap-2 pt-2">
        <Button
          variant="outline"
          size="sm"
          className="text-foreground"
          onClick={() =>
            bridge()
              .writeClipboard(state.diagnosticText ?? state.message)
              .catch(() => {})
          }
        >
          Copy details
        </Button>
        <Button
          variant="outline"
          size="sm"
          className="text-foreground"
          onClick={({ currentTarget }) => {
            // The button goes with the failure.
            currentTarget.closest<HTMLElement>("[tabindex]")?.focus({ preventScroll: true });
            onRetry();
          }}
        >
          Retry
        </Button>
      </div>
    </Alert>
  );
}

function StatsContent({ state, onRetry }: { state: AccountStatsLoadState; onRetry: () => void }) {
  if (state.status === "error") return <StatsFailure state={state} onRetry={onRetry} />;
  if (!state.stats) {
    if (state.status !== "loading") return null;
    return (
      <div role="status" aria-label="Loading activity stats" className={GRID}>
        {["words", "time", "days", "streak"].map((place) => (
          <Card key={place} className="fade-in-0 h-32 animate-in fill-mode-both delay-150" />
        ))}
      </div>
    );
  }
  if (state.stats.wordsProduced === 0) {
    return (
      <div className="grid gap-1 py-8 text-center">
        <CardHeading>No activity yet</CardHeading>
        <DescriptionText>
          Your stats will appear after your first successful voice output.
        </DescriptionText>
      </div>
    );
  }
  return (
    <div className={GRID}>
      {buildStatsCards(state.stats).map(({ icon: Icon, label, value, note }) => (
        <Card key={label} className="grid content-start gap-1 p-5">
          <RowTitle className="flex items-center justify-between text-sm">
            {label}
            <Icon aria-hidden className="size-4 text-muted-foreground" />
          </RowTitle>
          <div className="font-semibold text-3xl tabular-nums tracking-tight">{value}</div>
          <HintText>{note}</HintText>
        </Card>
      ))}
    </div>
  );
}

export function StatsSettingsPage({ isActive }: { isActive: boolean }) {
  const { isAuthenticated } = useRuntimeStateField("authState");
  const { loadState, retry } = useAccountStatsLoader(isActive && isAuthenticated);
  return (
    <SettingsSectionPanel id="settings-section-stats" isActive={isActive}>
      <SettingsPage
        title="Activity stats"
        description="Stats are calculated from successful voice output saved on this PC. Deleting local history can reduce these totals."
      >
        <StatsContent state={loadState} onRetry={retry} />
      </SettingsPage>
    </SettingsSectionPanel>
  );
}
