import { Flame, Gauge, type LucideIcon, WholeWord } from "lucide-react";
import type { AccountUsageStats } from "../../../src/shared/cloud/account.ts";
import { Button } from "../../ui/button.tsx";
import { useAccountStatsLoader } from "../account/use-account-stats-loader.ts";
import { useRequestHistoryPage } from "../history/history-queries.ts";
import { HintText, MetricValue } from "../layout/texts.tsx";
import { focusActiveTab } from "../shell/tab-strip.tsx";
import { mainViewStore } from "../state/main-view-store.ts";
import { formatCompactCount } from "./format-compact-count.ts";
import { RECENT_REQUEST_COUNT } from "./recent-request-count.ts";

const UNKNOWN = "—";

const TILES: readonly {
  icon: LucideIcon;
  label: string;
  read: (stats: AccountUsageStats) => string;
}[] = [
  { icon: Flame, label: "Streak", read: ({ currentStreakDays }) => `${currentStreakDays}d` },
  {
    icon: Gauge,
    label: "Avg voice speed",
    read: ({ averageVoiceWordsPerMinute: speed }) => (speed > 0 ? `${speed} wpm` : UNKNOWN),
  },
  {
    icon: WholeWord,
    label: "Words produced",
    read: ({ wordsProduced }) => formatCompactCount(wordsProduced),
  },
];

interface StatTileProps {
  icon: LucideIcon;
  label: string;
  value: string;
}

function StatTile({ icon: Icon, label, value }: StatTileProps) {
  return (
    <div className="flex min-w-0 items-center gap-3">
      <span className="grid size-9 shrink-0 place-content-center rounded-lg bg-secondary text-muted-foreground">
        <Icon className="size-4" />
      </span>
      <div className="min-w-0">
        <HintText>{label}</HintText>
        <MetricValue>{value}</MetricValue>
      </div>
    </div>
  );
}

export function UsageTiles() {
  const isShown = mainViewStore((view) => view.isAuthenticated && view.activeTab === "dictation");
  const { loadState, retry } = useAccountStatsLoader(isShown);
  const { stats, status, message } = loadState;
  // The list below says the same of the same file.
  const isTold = useRequestHistoryPage(RECENT_REQUEST_COUNT, 0).isError;
  const readAgain = () => {
    // The button goes with the failure.
    focusActiveTab();
    retry();
  };
  return (
    <div className="grid gap-3">
      <div className="flex justify-center gap-12">
        {TILES.map(({ icon, label, read }) => (
          <StatTile key={label} icon={icon} label={label} value={stats ? read(stats) : UNKNOWN} />
        ))}
      </div>
      {status === "error" && !isTold && (
        <p className="flex items-center justify-center gap-2 text-muted-foreground text-sm">
          {message}
          <Button variant="outline" size="sm" onClick={readAgain}>
            Retry
          </Button>
        </p>
      )}
    </div>
  );
}
