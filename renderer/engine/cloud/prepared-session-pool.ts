import { errorMessage } from "../../../src/shared/errors/error-message.ts";

/** A ready session is handed out only while at least this much of its validity remains. */
const MIN_REMAINING_VALIDITY_MS = 60_000;
const REFRESH_BEFORE_EXPIRY_MS = 90_000;
const REFRESH_INTERVAL_MS = 300_000;
/** A task not used for this long gets no replacement. */
const IDLE_DROP_MS = 1_800_000;
const REPLENISH_DELAY_MS = 5000;

type Timer = ReturnType<typeof setTimeout>;

interface PreparedVoiceSessionEntry<Session> {
  requestId: string;
  preparedAtMs: number;
  /** Null while the session is being made. */
  session: Session | null;
  timer: Timer | null;
  promise: Promise<Session>;
}

interface PreparedVoiceSessionLease<Session> {
  requestId: string;
  /** May still be pending. */
  sessionPromise: Promise<Session>;
}

export type PreparedVoiceSessionPool = ReturnType<
  typeof createPreparedVoiceSessionPool<
    import("../../../src/shared/cloud/protocol.ts").ExecutionSession
  >
>;

/** Keeps one unused cloud session for each task ready, so that a press never waits for one. */
export function createPreparedVoiceSessionPool<Session extends { expiresAt?: string }>({
  createExecutionSession,
  createRequestId,
}: {
  createExecutionSession: (request: { task: string; traceId: string }) => Promise<Session>;
  createRequestId: () => string;
}) {
  type Entry = PreparedVoiceSessionEntry<Session>;
  const entries = new Map<string, Entry>();
  const replenishTimers = new Map<string, Timer>();
  const lastUsedAtMs = new Map<string, number>();

  function drop(task: string): void {
    const timer = entries.get(task)?.timer;
    if (timer) clearTimeout(timer);
    entries.delete(task);
  }

  function refresh(task: string, entry: Entry): void {
    if (entries.get(task) !== entry) return;
    drop(task);
    if (Date.now() - (lastUsedAtMs.get(task) ?? 0) < IDLE_DROP_MS) prepareEntry(task, true);
  }

  function scheduleRefresh(task: string, entry: Entry, isRenewal: boolean): void {
    const expiresAtMs = Date.parse(entry.session?.expiresAt ?? "");
    if (!Number.isFinite(expiresAtMs)) {
      drop(task);
      return;
    }
    const dueAtMs = Math.min(
      expiresAtMs - REFRESH_BEFORE_EXPIRY_MS,
      entry.preparedAtMs + REFRESH_INTERVAL_MS,
    );
    // Short sessions, or a clock that runs ahead, would otherwise make one session after another.
    const shortestMs = isRenewal ? REPLENISH_DELAY_MS : 0;
    const delayMs = Math.max(shortestMs, dueAtMs - Date.now());
    entry.timer = setTimeout(() => refresh(task, entry), delayMs);
  }

  function prepareEntry(task: string, isRenewal = false): void {
    if (entries.has(task)) return;
    const requestId = createRequestId();
    const entry: Entry = {
      requestId,
      preparedAtMs: Date.now(),
      session: null,
      timer: null,
      // One microtask later, so that a failure of the call itself is a rejection like any other.
      promise: Promise.resolve().then(() => createExecutionSession({ task, traceId: requestId })),
    };
    entries.set(task, entry);
    entry.promise.then(
      (session) => {
        if (entries.get(task) !== entry) return;
        entry.session = session;
        scheduleRefresh(task, entry, isRenewal);
      },
      (error: unknown) => {
        if (entries.get(task) === entry) drop(task);
        console.warn("[prepared-voice-session] preparation failed", errorMessage(error));
      },
    );
  }

  function scheduleReplenish(task: string): void {
    const pending = replenishTimers.get(task);
    if (pending) clearTimeout(pending);
    const timer = setTimeout(() => {
      replenishTimers.delete(task);
      prepareEntry(task);
    }, REPLENISH_DELAY_MS);
    replenishTimers.set(task, timer);
  }

  function isUsable({ session }: Entry): boolean {
    if (!session) return true;
    return Date.parse(session.expiresAt ?? "") - Date.now() >= MIN_REMAINING_VALIDITY_MS;
  }

  return {
    prepare(task: string): void {
      lastUsedAtMs.set(task, Date.now());
      const entry = entries.get(task);
      // No timer runs while the computer sleeps, and sessions run out all the same.
      if (entry && !isUsable(entry)) drop(task);
      prepareEntry(task);
    },
    /** Always empties the slot, and refills it a little later. */
    take(task: string): PreparedVoiceSessionLease<Session> | null {
      lastUsedAtMs.set(task, Date.now());
      const entry = entries.get(task);
      drop(task);
      scheduleReplenish(task);
      if (!entry || !isUsable(entry)) return null;
      return { requestId: entry.requestId, sessionPromise: entry.promise };
    },
    clear(): void {
      for (const task of [...entries.keys()]) drop(task);
      for (const timer of replenishTimers.values()) clearTimeout(timer);
      replenishTimers.clear();
    },
    size: () => entries.size,
  };
}
