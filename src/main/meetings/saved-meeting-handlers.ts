import { errorMessage } from "../../shared/errors/error-message.ts";
import type {
  HistoryDeleteResult,
  HistorySaveResult,
  MeetingDraftDiscardResult,
  MeetingDraftLatestResult,
  MeetingDraftSaveResult,
  MeetingGetResult,
  MeetingListResult,
} from "../../shared/history/history-records.ts";
import type { OperationFailure } from "../../shared/ipc/operation-result.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { answerFromStore } from "../history/answer-from-store.ts";
import type { HistoryStore } from "../history/history-store.ts";
import { resolveHistoryStore } from "../history/resolve-history-store.ts";
import type { IpcRegistry } from "../ipc/registry.ts";

export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  const answer = answerFromStore(ctx, "meetingAccess", "Sign in to use meeting features.");
  const failure = (error: string) => ({ success: false, error }) as const;
  const nothingDeleted = (error: string) => ({ success: false, deleted: 0, error }) as const;

  /** What a meeting brought is kept, also when its user is signed out in the middle of it. */
  function keep<Answer>(work: (store: HistoryStore) => Answer): Answer | OperationFailure {
    try {
      return work(resolveHistoryStore(ctx));
    } catch (error) {
      return failure(errorMessage(error));
    }
  }

  registry.handle("meeting-save-entry", (_sender, entry) =>
    answer<HistorySaveResult>(
      (store) => ({ success: true, id: store.insertMeetingEntry(entry) }),
      failure,
    ),
  );

  registry.handle("meeting-draft-save", (_sender, draft) =>
    answer<MeetingDraftSaveResult>(
      (store) => ({ success: true, draft: store.upsertMeetingDraft(draft) }),
      failure,
    ),
  );

  registry.handle("meeting-draft-extend", (_sender, draft) =>
    keep((store) => {
      store.extendMeetingDraft(draft);
      return { success: true } as const;
    }),
  );

  registry.handle("meeting-draft-get-latest", () =>
    answer<MeetingDraftLatestResult>(
      (store) => ({ success: true, draft: store.getLatestMeetingDraft() }),
      (error) => ({ success: false, draft: null, error }),
    ),
  );

  registry.handle("meeting-draft-finalize", (_sender, payload) =>
    keep((store) => {
      const { requestId } = payload;
      // Its speakers may also be named after it was saved.
      if (payload.speakerNames) store.nameMeetingSpeakers(requestId, payload);
      return { success: true as const, meeting: store.finalizeMeetingDraft(requestId, payload) };
    }),
  );

  registry.handle("meeting-draft-discard", (_sender, requestId) =>
    answer<MeetingDraftDiscardResult>(
      (store) => ({ success: true, discarded: store.discardMeetingDraft(requestId) }),
      failure,
    ),
  );

  registry.handle("meeting-list", (_sender, params) =>
    answer<MeetingListResult>(
      (store) => store.listMeetingEntries(params),
      (error) => ({ items: [], total: 0, error }),
    ),
  );

  registry.handle("meeting-get", (_sender, id) =>
    answer<MeetingGetResult>(
      (store) => ({ item: store.getMeetingEntryById(id) }),
      (error) => ({ item: null, error }),
    ),
  );

  registry.handle("meeting-delete", (_sender, id) =>
    answer<HistoryDeleteResult>(
      (store) => ({ success: true, deleted: store.deleteMeetingEntryById(id) }),
      nothingDeleted,
    ),
  );

  registry.handle("meeting-clear", () =>
    answer<HistoryDeleteResult>(
      (store) => ({ success: true, deleted: store.clearAllMeetingEntries() }),
      nothingDeleted,
    ),
  );
}
