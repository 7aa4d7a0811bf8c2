import { errorMessage } from "../../shared/errors/error-message.ts";
import {
  buildHistoryEntryPayload,
  type HistoryEntryPayload,
} from "../../shared/history/history-entry-payload.ts";
import type { OverlaySession } from "../../shared/overlay/overlay-session.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { requestsCleared } from "./history-changed.ts";
import { type HistoryStore, UNFINISHED_MESSAGE } from "./history-store.ts";

const WRITE_EVERY_MS = 1000;
/** Once the pill is on the screen. */
const FIRST_WRITE_MS = 200;
/** How long an entry may take to come once the next request is on the screen, or none. */
const WRITING_TIMEOUT_MS = 240_000;
/** Whoever cancels while they speak wants nothing kept, and no entry comes. */
const CANCELED_TIMEOUT_MS = 5000;
const TRY_AGAIN_MS = 2000;
/** A disk may be full all day, and each try reads the whole sound while hotkeys wait. */
const LONGEST_WAIT_MS = 60_000;

/** `work` is told how long to wait the next time: twice as long. */
const tryLater = (work: (waitMs: number) => unknown, waitMs: number): NodeJS.Timeout =>
  setTimeout(work, waitMs, Math.min(2 * waitMs, LONGEST_WAIT_MS)).unref();

/**
 * Keeps on the disk what is being said: the page that will make an entry of it may end, and so may
 * all of Tovrin.
 */
export function createRequestDrafts(ctx: Pick<IpcHandlerContext, "getHistoryStore">) {
  let draft: HistoryEntryPayload | null = null;
  let isBeingWritten = false;
  let writeTimer: NodeJS.Timeout | null = null;
  const saved = new Set<string | null>();
  const refused = new Set<string | null>();
  /** Drafts that the disk did not take. */
  const unwritten = new Map<string | null, HistoryEntryPayload>();
  /** Drafts that nobody finishes any more, until they are entries. */
  const orphans = new Map<string | null, HistoryEntryPayload>();
  let draftsTimer: NodeJS.Timeout | undefined;
  let adoptionTimer: NodeJS.Timeout | undefined;

  /** What fails now, as on a full disk, may work with the next words. Nobody speaks for a draft. */
  function ask<Answer>(work: (store: HistoryStore) => Answer): Answer | null {
    try {
      const store = ctx.getHistoryStore();
      return store && work(store);
    } catch (error) {
      console.warn("[history] request draft:", errorMessage(error));
      return null;
    }
  }

  function keep(entry: HistoryEntryPayload): void {
    unwritten.set(entry.requestId, entry);
    writeDrafts();
  }

  /** Also those of cancelled requests: a quit finds by them what sound there is to delete. */
  function writeDrafts(waitMs = TRY_AGAIN_MS): void {
    clearTimeout(draftsTimer);
    ask((store) => {
      for (const [requestId, entry] of unwritten) {
        store.saveRequestDraft(entry);
        unwritten.delete(requestId);
      }
    });
    if (unwritten.size > 0) draftsTimer = tryLater(writeDrafts, waitMs);
  }

  function write(): void {
    if (writeTimer) clearTimeout(writeTimer);
    writeTimer = null;
    if (draft && !saved.has(draft.requestId) && !refused.has(draft.requestId)) keep(draft);
  }

  function discard(requestId: string | null): void {
    if (!requestId || refused.has(requestId) || orphans.has(requestId)) return;
    unwritten.delete(requestId);
    ask((store) => store.discardRequestDraft(requestId));
  }

  function endDraft(): void {
    const requestId = draft?.requestId;
    const timeoutMs = isBeingWritten ? WRITING_TIMEOUT_MS : CANCELED_TIMEOUT_MS;
    write();
    draft = null;
    if (!requestId) return;
    setTimeout(() => {
      discard(requestId);
      saved.delete(requestId);
    }, timeoutMs).unref();
  }

  function adoptOrphans(waitMs = TRY_AGAIN_MS): boolean {
    clearTimeout(adoptionTimer);
    let wasCutShort = false;
    for (const [requestId, entry] of orphans) {
      const isEntry = ask((store) => store.adoptRequestDraft(entry));
      if (isEntry === null) {
        adoptionTimer = tryLater(adoptOrphans, waitMs);
        break;
      }
      orphans.delete(requestId);
      wasCutShort ||= isEntry && entry.errorMessage === UNFINISHED_MESSAGE;
    }
    return wasCutShort;
  }

  requestsCleared.subscribe(() => {
    unwritten.clear();
    orphans.clear();
  });

  return {
    /** To be told of every state that the engine shows. */
    follow({ phase, overlay }: Pick<OverlaySession, "phase" | "overlay">): void {
      const { request, liveTranscriptPreview: words = "" } = overlay ?? {};
      if (draft && draft.requestId !== request?.id) {
        // The pill shows the next sentence before it can tell that this one is being written.
        isBeingWritten ||= Boolean(request);
        endDraft();
        isBeingWritten = false;
      }
      isBeingWritten ||= phase === "processing";
      if (!request || (draft && words === draft.originalText)) return;
      const delayMs = draft ? WRITE_EVERY_MS : FIRST_WRITE_MS;
      draft = buildHistoryEntryPayload({
        requestId: request.id,
        mode: request.task === "copilotChat" ? "copilot-chat" : request.task,
        startedAt: new Date(request.startedAtMs),
        completedAt: new Date(),
        originalText: words,
        finalText: words,
        errorMessage: UNFINISHED_MESSAGE,
      });
      writeTimer ??= setTimeout(write, delayMs).unref();
    },

    noteSaved({ requestId }: HistoryEntryPayload): void {
      saved.add(requestId);
      refused.delete(requestId);
      discard(requestId);
    },

    /** The engine holds it, too, and tries again. But the engine may end first. */
    keepRefused(entry: HistoryEntryPayload): void {
      refused.add(entry.requestId);
      keep({ ...entry, audio: null, screenshot: null });
    },

    /** Once nobody is left who could finish them. Answers whether somebody was cut short. */
    turnIntoEntries(): boolean {
      write();
      draft = null;
      for (const entry of ask((store) => store.takeOrphanedDrafts()) ?? []) {
        // The disk may have refused later words, and this be asked twice for one page.
        if (!orphans.has(entry.requestId)) orphans.set(entry.requestId, entry);
      }
      for (const [requestId, entry] of unwritten) orphans.set(requestId, entry);
      unwritten.clear();
      return adoptOrphans();
    },
  };
}
