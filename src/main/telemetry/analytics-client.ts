/*
 * Collects analytics events in memory, mirrors them to a JSON file and posts them in batches,
 * keeping those that could not be delivered for a later try. Nothing is accepted until start has
 * loaded the stored queue and identity; after that, capture cleans an event and enqueue adds it,
 * which schedules a save and, from a certain length, a flush. The queue, the identity and the
 * backoff clock live in the closure of createAnalytics and are shared by its functions. One upload
 * loop runs at a time, and shutdown saves the queue before and after a last, time-limited flush.
 */
import { randomUUID } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { sanitizeAnalyticsEvent } from "./analytics-events.ts";

const MAX_QUEUE = 2000;
const BATCH_SIZE = 100;
const FLUSH_INTERVAL_MS = 30_000;
const FLUSH_AT = 20;
const SAVE_DELAY_MS = 2000;
const REQUEST_TIMEOUT_MS = 10_000;
const MAX_BACKOFF_MS = 1_800_000;
const SHUTDOWN_TIMEOUT_MS = 1500;

type Properties = Record<string, unknown>;
type Timer = ReturnType<typeof setTimeout>;

interface AnalyticsEvent {
  uuid: string;
  event: string;
  distinct_id: string;
  timestamp: string;
  properties: Properties;
}

interface AnalyticsState {
  anonymousId: string;
  userId: string;
  lastVersion: string;
  lastActiveDay: string;
}

export interface AnalyticsOptions {
  apiKey: string;
  host: string;
  userDataPath: string;
  getInstallationId?: () => string;
  superProperties?: Properties;
  isAllowed?: () => boolean;
  fetchImpl?: (address: string, init: RequestInit) => Promise<{ status: number }>;
  now?: () => number;
  logger?: Pick<Console, "warn">;
}

export interface AnalyticsClient {
  isConfigured(): boolean;
  /** Whether the event was queued. */
  capture(name: string, properties?: unknown, options?: { fromRenderer?: boolean }): boolean;
  setUser(userId: string, personProperties?: Properties): void;
  setPersonProperties(properties: Properties): void;
  markActiveDay(): void;
  flush(): Promise<void>;
  start(options: { version: string; fromBackground: boolean; personProperties: Properties }): void;
  shutdown(options?: { timeoutMs?: number }): Promise<void>;
  getDistinctId(): string;
  getQueueLength(): number;
}

const text = (value: unknown): string => (typeof value === "string" ? value : "");

function readJson(file: string): unknown {
  try {
    return JSON.parse(fs.readFileSync(file, "utf8"));
  } catch {
    // A missing file and broken JSON look alike to load, which then begins with an empty queue or
    // state.
    return null;
  }
}

function writeJson(file: string, value: unknown): void {
  // Writing beside the file and renaming afterwards means that a failed write leaves the earlier
  // file as it was.
  fs.writeFileSync(`${file}.tmp`, JSON.stringify(value));
  fs.renameSync(`${file}.tmp`, file);
}

const isEvent = (entry: unknown): entry is AnalyticsEvent =>
  typeof entry === "object" &&
  entry !== null &&
  "event" in entry &&
  typeof entry.event === "string";

/**
 * Counts days by the machine's local calendar, so the day turns at local midnight; 5 March 2025
 * gives "2025-03-05".
 */
function localDay(nowMs: number): string {
  const now = new Date(nowMs);
  const two = (number: number) => String(number).padStart(2, "0");
  return `${now.getFullYear()}-${two(now.getMonth() + 1)}-${two(now.getDate())}`;
}

const wait = (ms: number): Promise<void> =>
  new Promise((resolve) => {
    // Unreferenced, so that this timer alone does not keep the process alive.
    setTimeout(resolve, ms).unref?.();
  });

/** Queues events on disk, so that people who work offline are counted when they reconnect. */
export function createAnalytics(options: AnalyticsOptions): AnalyticsClient {
  const {
    getInstallationId = randomUUID,
    superProperties = {},
    isAllowed = () => true,
    fetchImpl = fetch,
    now = Date.now,
    logger = console,
  } = options;
  const apiKey = text(options.apiKey).trim();
  const userDataPath = text(options.userDataPath);
  const address = `${options.host.replace(/\/+$/, "")}/batch/`;
  const queueFile = path.join(userDataPath, "analytics-queue.json");
  const stateFile = path.join(userDataPath, "analytics-state.json");

  let queue: AnalyticsEvent[] = [];
  let state: AnalyticsState = { anonymousId: "", userId: "", lastVersion: "", lastActiveDay: "" };
  let isStarted = false;
  // The upload in progress, shared by all callers of flush; null while idle.
  let running: Promise<void> | null = null;
  let flushTimer: Timer | undefined;
  let saveTimer: Timer | undefined;
  // Clock time in milliseconds before which sendAll sends nothing; 0 means there is no wait.
  let backoffUntil = 0;
  let failures = 0;

  const isConfigured = () => apiKey !== "" && userDataPath !== "";
  const getDistinctId = () => state.userId || state.anonymousId;

  function isActive(): boolean {
    try {
      // isAllowed is asked again on each check, so withdrawn permission takes effect at once; if
      // it throws, that counts as a no.
      return isConfigured() && isStarted && isAllowed() !== false;
    } catch {
      return false;
    }
  }

  function saveQueue(): void {
    // An immediate save replaces the delayed one, and clearing the variable lets the next enqueue
    // schedule a new save.
    clearTimeout(saveTimer);
    saveTimer = undefined;
    try {
      writeJson(queueFile, queue);
    } catch (error) {
      logger.warn(`[analytics] queue save failed: ${errorMessage(error)}`);
    }
  }

  function saveState(): void {
    try {
      writeJson(stateFile, state);
    } catch (error) {
      logger.warn(`[analytics] state save failed: ${errorMessage(error)}`);
    }
  }

  function enqueue(event: string, properties: Properties, distinctId = getDistinctId()): void {
    // The distinct id is fixed here, so events queued before a sign-in keep the anonymous id even
    // if they are sent later. In the properties the later spread wins: an event's own value
    // overrides a super property of the same name.
    queue.push({
      uuid: randomUUID(),
      event,
      distinct_id: distinctId,
      timestamp: new Date(now()).toISOString(),
      properties: { ...superProperties, $lib: "tovrin-desktop", ...properties },
    });
    // Drops the oldest events on overflow: with 2001 queued, the first one goes.
    queue = queue.slice(-MAX_QUEUE);
    // The first event of a burst starts the two-second timer and later ones share its write,
    // instead of pushing it back.
    if (!saveTimer) {
      saveTimer = setTimeout(saveQueue, SAVE_DELAY_MS);
      saveTimer.unref?.();
    }
    // From 20 events on, each new one asks for a flush; this is cheap, since flush joins a running
    // upload and sendAll stops at once during a backoff.
    if (queue.length >= FLUSH_AT) void flush();
  }

  const capture: AnalyticsClient["capture"] = (name, properties, { fromRenderer = false } = {}) => {
    if (!isActive()) return false;
    const clean = sanitizeAnalyticsEvent(name, properties, { fromRenderer });
    if (!clean) {
      if (!fromRenderer) logger.warn(`[analytics] dropped unknown event ${name}`);
      return false;
    }
    enqueue(clean.event, clean.properties);
    return true;
  };

  async function send(batch: AnalyticsEvent[]): Promise<"sent" | "refused" | "unsent"> {
    try {
      const { status } = await fetchImpl(address, {
        method: "POST",
        headers: { "Content-Type": "application/json" },
        body: JSON.stringify({ api_key: apiKey, batch }),
        signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
      });
      if (status >= 200 && status < 300) return "sent";
      // A 4xx answer gives the batch up, so that it cannot block the events behind it. Status 429,
      // server errors, timeouts and network failures keep it for another try.
      return status >= 400 && status < 500 && status !== 429 ? "refused" : "unsent";
    } catch {
      return "unsent";
    }
  }

  async function sendAll(): Promise<void> {
    while (queue.length > 0 && now() >= backoffUntil) {
      const batch = queue.slice(0, BATCH_SIZE);
      const outcome = await send(batch);
      if (outcome === "unsent") {
        failures += 1;
        // As failures is raised first, the first wait is 30 s * 2 = 60 s and the fifth 960 s; the
        // sixth would be 1920 s and is capped at 1800 s.
        const delayMs = Math.min(MAX_BACKOFF_MS, FLUSH_INTERVAL_MS * 2 ** Math.min(failures, 10));
        backoffUntil = now() + delayMs;
        return;
      }
      if (outcome === "refused") {
        logger.warn("[analytics] PostHog rejected a batch; dropping it.");
      }
      failures = 0;
      backoffUntil = 0;
      // Removes by object identity, not by position: while the request was out, enqueue may have
      // added events or trimmed the front, and cutting off the first 100 could then lose unsent
      // ones.
      const gone = new Set(batch);
      queue = queue.filter((event) => !gone.has(event));
      saveQueue();
    }
  }

  function flush(): Promise<void> {
    if (!isActive()) return Promise.resolve();
    // Two loops at once would send the same batch twice. Clearing the promise at the end, even
    // after a failure, lets the next flush begin a new loop.
    running ??= sendAll().finally(() => {
      running = null;
    });
    return running;
  }

  function anonymousIdOf(stored: unknown): string {
    if (text(stored)) return text(stored);
    try {
      // An empty installation id falls through to a random one, so the anonymous id is not left
      // blank.
      return String(getInstallationId() || randomUUID());
    } catch {
      return randomUUID();
    }
  }

  function load(): void {
    const storedQueue = readJson(queueFile);
    const storedState = (readJson(stateFile) ?? {}) as Partial<AnalyticsState>;
    queue = Array.isArray(storedQueue) ? storedQueue.filter(isEvent).slice(-MAX_QUEUE) : [];
    state = {
      anonymousId: anonymousIdOf(storedState.anonymousId),
      userId: text(storedState.userId),
      lastVersion: text(storedState.lastVersion),
      lastActiveDay: text(storedState.lastActiveDay),
    };
  }

  function noteVersion(version: string): void {
    const previous = state.lastVersion;
    if (!version || version === previous) return;
    if (previous) capture("Application Updated", { version, previous_version: previous });
    else capture("Application Installed", { version });
    // Set even when capture turned the event down, so an install or update that happened while
    // analytics was not allowed is not reported later.
    state.lastVersion = version;
  }

  const setPersonProperties: AnalyticsClient["setPersonProperties"] = (properties) => {
    // Goes to enqueue directly, because "$set" is not among the events that capture lets through.
    if (isActive() && state.userId) enqueue("$set", { $set: { ...properties } });
  };

  const start: AnalyticsClient["start"] = ({ version, fromBackground, personProperties }) => {
    if (!isConfigured() || isStarted) return;
    // Loading replaces both queue and state, so it has to come before anything is captured;
    // isStarted follows, since capture refuses events until it is set.
    load();
    isStarted = true;
    flushTimer = setInterval(() => void flush(), FLUSH_INTERVAL_MS);
    flushTimer.unref?.();
    noteVersion(version);
    saveState();
    capture("Application Opened", { from_background: fromBackground === true });
    if (state.userId) setPersonProperties(personProperties);
  };

  const setUser: AnalyticsClient["setUser"] = (value, personProperties = {}) => {
    if (!isConfigured() || !isStarted) return;
    const userId = text(value).trim();
    // Also covers signing out twice: both ids are empty, so the anonymous id is not replaced
    // again.
    if (userId === state.userId) return;
    if (userId) {
      if (isActive()) {
        const identity = { $anon_distinct_id: state.anonymousId, $set: { ...personProperties } };
        // The new id is passed explicitly because state.userId still holds the old one. Together
        // with the anonymous id in the properties it lets PostHog join the earlier events to this
        // person.
        enqueue("$identify", identity, userId);
      }
      state.userId = userId;
    } else {
      // A new anonymous id: what comes next must not join the person who just signed out.
      state = { ...state, userId: "", anonymousId: randomUUID() };
    }
    saveState();
  };

  function markActiveDay(): void {
    const today = localDay(now());
    if (!isActive() || today === state.lastActiveDay) return;
    // Stored before the capture, so later calls on the same local day return early, also after a
    // restart.
    state.lastActiveDay = today;
    saveState();
    capture("dictation_active_day");
  }

  const shutdown: AnalyticsClient["shutdown"] = async ({
    timeoutMs = SHUTDOWN_TIMEOUT_MS,
  } = {}) => {
    if (!isConfigured() || !isStarted) return;
    clearInterval(flushTimer);
    // Before the first wait: the shell does not wait for promises while it quits.
    saveQueue();
    // flush may join an upload that is already running, and the race limits how long shutdown
    // waits for either; the save after it writes down what is still unsent.
    await Promise.race([flush(), wait(timeoutMs)]);
    saveQueue();
  };

  return Object.freeze({
    isConfigured,
    capture,
    setUser,
    setPersonProperties,
    markActiveDay,
    flush,
    start,
    shutdown,
    getDistinctId,
    // Reads the variable on each call, since the queue array is replaced rather than changed in
    // place.
    getQueueLength: () => queue.length,
  });
}
