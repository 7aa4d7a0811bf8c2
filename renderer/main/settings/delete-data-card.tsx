import { useState } from "react";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import type { SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import { Button } from "../../ui/button.tsx";
import { ConfirmDialog } from "../../ui/confirm-dialog.tsx";
import { SettingsCard } from "../layout/settings-card.tsx";
import { SettingsRow } from "../layout/settings-row.tsx";
import { StatusLine } from "../layout/status-line.tsx";
import { DescriptionText } from "../layout/texts.tsx";
import { useIsActivityBusy } from "../state/activity-busy.ts";
import { clearLocalHistory, type HistoryClearKind } from "./clear-local-history.ts";
import { InlineLink } from "./inline-link.tsx";
import { PrivacyLinkButton } from "./privacy-link-button.tsx";
import { NO_STATUS } from "./settings-ui-store.ts";

const CHATS_STAY = "Copilot chats stay until closed.";

const TEXTS: Record<HistoryClearKind, { title: string; description: string; done: string }> = {
  requests: {
    title: "Clear local request history?",
    description: `This permanently deletes saved Dictation/Copilot request entries and their stored audio and screenshots from this device. Your account and saved meetings are unchanged. ${CHATS_STAY}`,
    done: "Local request history cleared.",
  },
  meetings: {
    title: "Clear saved meetings?",
    description:
      "This permanently deletes saved meeting entries from this device. Active recordings, recovery drafts and request history remain unchanged.",
    done: "Saved meetings cleared. Recovery drafts remain unchanged.",
  },
};

export interface DeleteDataCardProps {
  onNavigate: (page: SettingsSectionId) => void;
  onMeetingHistory: () => void;
}

export function DeleteDataCard({ onNavigate, onMeetingHistory }: DeleteDataCardProps) {
  const isBusy = useIsActivityBusy();
  const [kind, setKind] = useState<HistoryClearKind>("requests");
  const [isAsking, setAsking] = useState(false);
  const [isClearing, setClearing] = useState(false);
  const [status, setStatus] = useState(NO_STATUS);

  const ask = (next: HistoryClearKind) => {
    setStatus(NO_STATUS);
    setKind(next);
    setAsking(true);
  };
  const clear = async () => {
    setClearing(true);
    try {
      await clearLocalHistory(kind);
      setAsking(false);
      setStatus({ message: TEXTS[kind].done, isError: false });
    } catch (error) {
      setStatus({ message: errorMessage(error), isError: true });
    }
    setClearing(false);
  };
  const clearButton = (what: HistoryClearKind, label: string) => (
    <Button variant="outline" disabled={isBusy || isClearing} onClick={() => ask(what)}>
      {label}
    </Button>
  );

  return (
    <SettingsCard title="Delete and manage data">
      <SettingsRow
        title="Clear request history"
        description={`Delete saved Dictation/Copilot requests and their stored audio and screenshots on this device. ${CHATS_STAY}`}
        control={clearButton("requests", "Clear request history")}
      />
      <SettingsRow
        title="Clear saved meetings"
        description={
          <>
            {
              "Delete saved meeting entries. Active recordings and recovery drafts remain unchanged. "
            }
            <InlineLink onClick={onMeetingHistory}>
              Manage recovery drafts in meeting history
            </InlineLink>
          </>
        }
        control={clearButton("meetings", "Clear saved meetings")}
      />
      {isBusy && (
        <DescriptionText>
          History clearing is unavailable while recording or processing.
        </DescriptionText>
      )}
      <StatusLine {...(isAsking ? NO_STATUS : status)} />
      <div className="grid gap-2">
        <DescriptionText>
          Deleting your cloud account does not clear history saved on this device.
        </DescriptionText>
        <div className="flex flex-wrap gap-x-5 gap-y-2 text-sm">
          <InlineLink onClick={() => onNavigate("account")}>Manage account</InlineLink>
          <PrivacyLinkButton isDeletion />
          <PrivacyLinkButton />
        </div>
      </div>
      <ConfirmDialog
        open={isAsking}
        title={TEXTS[kind].title}
        description={TEXTS[kind].description}
        isBusy={isClearing}
        action={
          <Button variant="destructive" disabled={isBusy} outOfUse={isClearing} onClick={clear}>
            {isClearing ? "Clearing…" : "Clear local data"}
          </Button>
        }
        onClose={() => setAsking(false)}
      >
        {isBusy && <DescriptionText>Wait until recording and processing finish.</DescriptionText>}
        <StatusLine {...status} />
      </ConfirmDialog>
    </SettingsCard>
  );
}
