/*
 * Connects the history channels of the IPC registry to the history store. Entry requests go
 * through one wrapper bound to the history entitlement, with a callback for the result and another
 * that shapes an error into a reply; activity requests check access themselves, because it depends
 * on their kind. A second path looks after words that are not saved yet: sounds, discards and
 * saves are reported to a drafts object, which turns leftovers into history entries after the
 * start, on an interruption or when the engine page is lost.
 */
import path from "node:path";
import { app } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type {
  ActivityRequest,
  ActivityResult,
  HistoryDeleteResult,
  HistorySaveResult,
  HistoryUpdateResult,
} from "../../shared/history/history-records.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { indicatorChanged, rescueInterruptedWordsWith } from "../overlay/overlay-indicator.ts";
import { showOverlayToast } from "../overlay/toasts/overlay-toasts.ts";
import { onPageLost } from "../surfaces/page-presence.ts";
import { sendToSurface, windowState } from "../surfaces/window-state.ts";
import { createActivityRepository } from "./activity-repository.ts";
import { answerFromStore } from "./answer-from-store.ts";
import { historyChanged } from "./history-changed.ts";
import type { HistoryStore } from "./history-store.ts";
import { insertHistoryEntry } from "./insert-entry.ts";
import { createRequestDrafts } from "./request-drafts.ts";
import { resolveHistoryStore } from "./resolve-history-store.ts";

export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  const answer = answerFromStore(ctx, "historyAccess", "Sign in to access history.");

  // Passes the kind of change on to the main window, so that an open history page can follow
  // changes it did not make itself.
  historyChanged.subscribe((kind) => sendToSurface("main", "history-changed", kind));

  const drafts = keepSpokenWords(ctx);
  // Handed over as a bare function, like follow and turnIntoEntries below, so these must work
  // without a receiver.
  ctx.hasUnsavedWords = drafts.isAnySpoken;
  registry.on("recording-sound", (_sender, sound) => drafts.hear(sound));
  registry.on("request-discarded", (_sender, requestId) => drafts.discard(requestId));

  // If the entry is not saved, the drafts are offered it. The reply carries isForbidden when
  // keepRefused returns false, that is, when they did not keep it either.
  registry.handle("history-save-entry", (_sender, entry) =>
    answer<HistorySaveResult>(
      () => {
        const id = insertHistoryEntry(ctx, entry);
        // Comes after the insert: if that throws, the words are not noted as saved and their draft
        // still counts.
        drafts.noteSaved(entry);
        return { success: true, id };
      },
      (error) => ({
        success: false,
        error,
        ...(drafts.keepRefused(entry) ? {} : { isForbidden: true }),
      }),
    ),
  );

  // The audio of a retried entry was stored with its owner's consent and stays with it.
  registry.handle("history-update", (_sender, id, entry) =>
    answer<HistoryUpdateResult>(
      (store) => ({ success: true, updated: store.updateEntryById(id, entry) }),
      (error) => ({ success: false, updated: 0, error }),
    ),
  );

  registry.handle("history-list", (_sender, params) =>
    answer(
      (store) => store.listEntries(params),
      (error) => ({ items: [], total: 0, error }),
    ),
  );

  registry.handle("history-get", (_sender, id) =>
    answer(
      (store) => ({ item: store.getEntryById(id) }),
      (error) => ({ item: null, error }),
    ),
  );

  registry.handle("history-delete", (_sender, id) =>
    answer<HistoryDeleteResult>(
      (store) => ({ success: true, deleted: store.deleteEntryById(id) }),
      (error) => ({ success: false, deleted: 0, error }),
    ),
  );

  registry.handle("history-clear", () =>
    answer<HistoryDeleteResult>(
      (store) => ({ success: true, deleted: store.clearAllEntries() }),
      (error) => ({ success: false, deleted: 0, error }),
    ),
  );

  registry.handle("activity-operation", (_sender, request): ActivityResult => {
    const { historyAccess, meetingAccess } = ctx.getAuthState().entitlements;
    const { kind } = request;
    // Meetings have an entitlement of their own; any other kind falls under the one for history.
    if (!(kind === "meetings" ? meetingAccess : historyAccess)) {
      // The refusal has the form of an empty list whatever the operation was, while an error
      // thrown below is answered with success false.
      return { kind, items: [], total: 0, error: "Activity is unavailable for this account." };
    }
    try {
      return runActivityOperation(resolveHistoryStore(ctx), request);
    } catch (error) {
      return { success: false, error: errorMessage(error) };
    }
  });
}

function keepSpokenWords(ctx: IpcHandlerContext) {
  // The folder lies in the user data, so drafts outlive the process and the next start can find
  // them.
  const drafts = createRequestDrafts(
    ctx,
    path.join(app.getPath("userData"), "unfinished-requests"),
  );
  // After the start, which need not wait, and has no window yet that could tell it.
  setImmediate(() => {
    // Without a draft to restore there is nothing to tell, and no toast appears.
    if (!drafts.turnIntoEntries()) return;
    showOverlayToast({
      title: "Recording interrupted",
      message: "Tovrin ended before your text was written. What you said is in the history.",
      variant: "warning",
      durationMs: 10_000,
      comesBackUntilRead: true,
    });
  });
  indicatorChanged.subscribe(drafts.follow);
  rescueInterruptedWordsWith(drafts.turnIntoEntries);
  // Also what was still being written, or waited to be saved, while the pill showed nothing.
  onPageLost("engine", () => {
    // At a quit the page goes away as expected, which is no interruption.
    if (!windowState.appQuitting) drafts.turnIntoEntries();
  });
  return drafts;
}

function runActivityOperation(store: HistoryStore, request: ActivityRequest): ActivityResult {
  const activity = createActivityRepository(store);
  const { kind, operation, id } = request;
  switch (operation) {
    case "list":
      return activity.list(kind, request);
    case "get":
      return activity.get(kind, id);
    case "delete":
      return activity.delete(kind, id);
    case "clear":
      return activity.clear(kind);
    // The request comes from a page, so its operation can be something the type does not list.
    default:
      return { success: false, error: "Unknown activity operation." };
  }
}
