/*
 * Shows the recovery draft of a meeting and deletes it after a question. The query loads the draft
 * while the card is active. The button remembers the draft's `requestId`, and the dialog is open
 * only as long as that id matches the loaded draft. Confirming runs `deleteDraft`, which leaves
 * the work to `discardDraft` and keeps its error text for display. While an activity is busy, both
 * buttons are disabled.
 */
import { useQuery } from "@tanstack/react-query";
import { useRef, useState } from "react";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import type { MeetingDraft } from "../../../src/shared/history/history-records.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { Button } from "../../ui/button.tsx";
import { ConfirmDialog } from "../../ui/confirm-dialog.tsx";
import { StatusLine } from "../layout/status-line.tsx";
import { DescriptionText, RowTitle } from "../layout/texts.tsx";
import { isActivityBusy, useIsActivityBusy } from "../state/activity-busy.ts";
import { queryClient } from "../state/query-client.ts";
import { reportDeletedDraft } from "../state/voice-commands.ts";
import { parseTimestampMs } from "./date-labels.ts";
import { fetchMeetingDraft, HISTORY_KEYS } from "./history-queries.ts";

const BUSY = "Wait until recording and processing finish.";
const LOAD_FAILED = "Could not load recovery draft.";
const DELETE_FAILED = "Could not delete recovery draft.";

/** Rejects with a text for the user. */
async function discardDraft({ requestId }: MeetingDraft): Promise<void> {
  // A recording may have begun since the question was asked.
  if (isActivityBusy()) throw new Error(BUSY);
  const answer = await bridge().discardMeetingDraft(requestId);
  // Nothing below may run for a refused deletion: the draft still exists then and has to stay on
  // screen.
  if (!answer.success) throw new Error(answer.error || DELETE_FAILED);
  reportDeletedDraft(requestId);
  // Takes the card away at once, without waiting for a new answer. The invalidation after it then
  // asks whether there is another draft, and isn't awaited, so the dialog needn't wait either.
  queryClient.setQueryData(HISTORY_KEYS.meetingDraft, null);
  queryClient.invalidateQueries({ queryKey: HISTORY_KEYS.meetingDraft });
}

function describeDraft({ startedAt, utterances }: MeetingDraft): string {
  const started = new Date(parseTimestampMs(startedAt)).toLocaleString();
  // A draft without utterances counts as 0 transcript segments.
  return `Started ${started} · ${utterances?.length ?? 0} transcript segments`;
}

/** Offers to delete what a meeting left behind that was never saved. */
export function MeetingRecoveryDraftCard({ isActive }: { isActive: boolean }) {
  // While the card is inactive nothing is fetched, but a draft already in the cache is still
  // returned.
  const { data: draft, isError } = useQuery({
    queryKey: HISTORY_KEYS.meetingDraft,
    queryFn: fetchMeetingDraft,
    enabled: isActive,
  });
  const isBusy = useIsActivityBusy();
  /** The draft that the question is about: it may vanish meanwhile, and another one come. */
  const [askedAbout, setAskedAbout] = useState<string | null>(null);
  const [isDeleting, setDeleting] = useState(false);
  const [failure, setFailure] = useState("");
  // This element is rendered even without a draft, so it can take the focus when the button that
  // opened the dialog has gone. A `tabIndex` of -1 lets code focus it but keeps it out of the Tab
  // order.
  const frame = useRef<HTMLDivElement>(null);

  const deleteDraft = async () => {
    if (!draft) return;
    setDeleting(true);
    try {
      await discardDraft(draft);
      // Only success closes the dialog. After a failure it stays open with the reason in it, and
      // the user can try again.
      setAskedAbout(null);
    } catch (error) {
      setFailure(errorMessage(error));
    }
    // Reached after success and failure alike, since the catch above doesn't throw again.
    setDeleting(false);
  };
  const problem = failure || (isError ? LOAD_FAILED : "");
  // The same line stands in the card and in the dialog. A failed deletion comes before a failed
  // load, and either comes before the busy notice.
  const status = <StatusLine isError={!!problem} message={problem || (isBusy ? BUSY : "")} />;

  return (
    <div ref={frame} tabIndex={-1} className="outline-none">
      {(draft || isError) && (
        <section className="mx-6 mb-4 flex flex-wrap items-center justify-between gap-x-6 gap-y-3 rounded-xl bg-muted px-5 py-4">
          <div className="min-w-0 flex-1 basis-80">
            <RowTitle className="text-sm">Meeting recovery draft</RowTitle>
            <DescriptionText>
              This draft is kept separately from saved meetings. Clearing saved meetings does not
              delete it.
            </DescriptionText>
            {draft && <DescriptionText>{describeDraft(draft)}</DescriptionText>}
            {status}
          </div>
          {draft && (
            <Button
              variant="outline"
              size="sm"
              disabled={isBusy || isDeleting}
              onClick={() => {
                // Otherwise the failure of an earlier attempt would greet the new question.
                setFailure("");
                // Keeps the id rather than a mere yes: if draft A gives way to draft B, the ids no
                // longer match and the dialog closes instead of asking about B.
                setAskedAbout(draft.requestId);
              }}
            >
              Delete recovery draft
            </Button>
          )}
        </section>
      )}
      <ConfirmDialog
        open={askedAbout !== null && askedAbout === draft?.requestId}
        title="Delete local recovery draft?"
        description="This permanently deletes this meeting’s recovery draft and its transcript from this device. Saved meetings and request history remain unchanged."
        isBusy={isDeleting}
        action={
          <Button
            variant="destructive"
            disabled={isBusy}
            outOfUse={isDeleting}
            onClick={deleteDraft}
          >
            {isDeleting ? "Deleting…" : "Delete draft"}
          </Button>
        }
        onClose={() => setAskedAbout(null)}
        // The button that asked is gone with its draft.
        onClosed={draft ? undefined : () => frame.current?.focus()}
      >
        {status}
      </ConfirmDialog>
    </div>
  );
}
