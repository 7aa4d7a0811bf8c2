import { useEffect } from "react";
import type { AccountProfile } from "../../../../src/shared/cloud/account.ts";
import { formatUserFacingErrorText } from "../../../../src/shared/errors/user-facing-error.ts";
import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import { Button } from "../../../ui/button.tsx";
import { InlineStatusAlert } from "../../../ui/inline-status-alert.tsx";
import { Progress } from "../../../ui/progress.tsx";
import { handleAccountSignIn } from "../../account/account-actions.ts";
import { useAccountStatusStore } from "../../account/account-status-store.ts";
import { HistoryCopyButton } from "../../history/history-copy-button.tsx";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { StatusLine } from "../../layout/status-line.tsx";
import { HintText, MetricValue, RowTitle } from "../../layout/texts.tsx";
import { useRuntimeStateField } from "../../state/runtime-state.ts";
import { buildUsageMeters, formatPlanLabel, formatRenewalDate } from "../account-usage.ts";
import { ResettablePage, type ResettablePageProps } from "../resettable-page.tsx";

function UsageCard({ usage, resetDate }: { usage: AccountProfile["usage"]; resetDate: string }) {
  return (
    <SettingsCard
      title="Monthly usage"
      description={
        resetDate
          ? `Your cloud usage resets on ${resetDate}`
          : "Tracks your cloud usage for the current month"
      }
    >
      <ul className="grid gap-6 sm:grid-cols-2">
        {buildUsageMeters(usage).map(({ label, value, unit, percent }) => (
          <li key={label} className="grid content-start gap-2">
            <RowTitle className="text-sm">{label}</RowTitle>
            <MetricValue>
              {value}
              {unit && (
                <span className="font-normal text-muted-foreground text-sm">{` ${unit}`}</span>
              )}
            </MetricValue>
            <Progress value={percent} aria-label={`${label}: ${percent}% used`} />
            <HintText className="tabular-nums">{`${percent}% used`}</HintText>
          </li>
        ))}
      </ul>
    </SettingsCard>
  );
}

function ReferralCard({ shareUrl, joinedCount, qualifiedCount }: AccountProfile["referral"]) {
  return (
    <SettingsCard
      title="Referrals"
      description="Invite someone with your personal link and track when they join and complete their first successful billable cloud action."
    >
      <div className="flex items-center gap-2">
        <code className="min-w-0 flex-1 truncate rounded-md bg-muted px-3 py-2 text-sm">
          {shareUrl}
        </code>
        <HistoryCopyButton text={shareUrl} label="referral link" />
        <Button
          variant="outline"
          size="sm"
          onClick={() =>
            bridge()
              .openReferralLink(shareUrl)
              .catch(() => {})
          }
        >
          Open
        </Button>
      </div>
      <dl className="flex gap-8">
        {[["joined", joinedCount] as const, ["qualified", qualifiedCount] as const].map(
          ([label, count]) => (
            <div key={label} className="flex flex-col-reverse">
              <dt className="text-muted-foreground text-xs">{label}</dt>
              <dd className="font-semibold tabular-nums">{count.toLocaleString()}</dd>
            </div>
          ),
        )}
      </dl>
      <HintText>Referral tracking does not grant rewards, quota, or billing credit.</HintText>
    </SettingsCard>
  );
}

export function AccountSettingsPage(page: ResettablePageProps) {
  const { account, isAuthenticated, displayName, tier, lastRefreshError } =
    useRuntimeStateField("authState");
  const status = useAccountStatusStore();
  const { isActive } = page;
  useEffect(() => {
    // The engine asks only now and then, and may have left out the last questions.
    if (isActive && isAuthenticated)
      bridge()
        .accountGet()
        .catch(() => {});
  }, [isActive, isAuthenticated]);
  const renewalDate = formatRenewalDate(account?.resetAt ?? "");
  const plan = formatPlanLabel(account?.tier || tier);
  return (
    <ResettablePage
      {...page}
      id="account"
      title="Account"
      description={
        isAuthenticated
          ? "Manage your Tovrin account and review your monthly cloud usage"
          : "Sign in to sync your cloud settings and unlock account features"
      }
      footer={
        <>
          {!isAuthenticated && <Button onClick={handleAccountSignIn}>Sign in</Button>}
          <StatusLine {...status} />
        </>
      }
    >
      {isAuthenticated && (
        <>
          <SettingsCard
            title={displayName.trim() || plan}
            description={[displayName.trim() && plan, renewalDate && `Renews ${renewalDate}`]
              .filter(Boolean)
              .join(" • ")}
          />
          {!account && lastRefreshError && (
            <InlineStatusAlert
              isError
              message={formatUserFacingErrorText(lastRefreshError, "account usage")}
            />
          )}
          {account?.usage && <UsageCard usage={account.usage} resetDate={renewalDate} />}
          {account?.referral?.shareUrl && <ReferralCard {...account.referral} />}
        </>
      )}
    </ResettablePage>
  );
}
