/*
 * Brings pages back after a sleep, a lost process or, in a development run, a lost server.
 * Recoveries go through one supervisor per surface, which calls `recoverRendererWindowAfterWake`:
 * it probes the page's health and, if that is bad or a reload is forced, starts a loop of timed
 * attempts. A wake recovery checks the live windows side by side, verifies them once more and asks
 * the user when some have failed. Module state holds the wake recovery under way, the open dialog
 * and the windows being brought back, so that a second request joins or yields instead of starting
 * a rival.
 */
import { type BrowserWindow, dialog } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { type RendererSurface, SURFACE_PAGES } from "../../shared/ipc/surface-pages.ts";
import { OVERLAY_LIFECYCLE_TIMING } from "./overlay-lifecycle-timing.ts";
import { doubtPage, reportPageLoading, reportPageReady } from "./page-presence.ts";
import {
  developmentOrigin,
  loadRendererPage,
  RENDERER_ASSET_NOT_FOUND,
} from "./renderer-page-loader.ts";
import {
  coordinateRendererWakeRecovery,
  createRendererLoadCoordinator,
  isRecoverableDevRendererFailure,
  type RendererRecoveryResult,
  type RendererWakeCheck,
  withRendererRecoveryTimeout,
} from "./renderer-recovery.ts";
import { type RendererHealth, RendererRecoveryError } from "./renderer-recovery-error.ts";
import { pause, waitForDevRendererServer, waitForRendererReady } from "./renderer-recovery-wait.ts";
import {
  createRendererSurfaceSupervisor,
  type RendererRecoveryOptions,
  type RendererSurfaceSupervisor,
} from "./renderer-surface-supervisor.ts";
import { getLiveWindow, windowState } from "./window-state.ts";

const {
  rendererHealthTimeoutMs: WAKE_RENDERER_HEALTH_TIMEOUT_MS,
  rendererReloadAttemptTimeoutMs: WAKE_RENDERER_RELOAD_ATTEMPT_TIMEOUT_MS,
  rendererReloadRetryDelayMs: WAKE_RENDERER_RELOAD_RETRY_DELAY_MS,
  rendererReloadMaxAttempts: WAKE_RENDERER_RELOAD_MAX_ATTEMPTS,
} = OVERLAY_LIFECYCLE_TIMING;

const DEV_RENDERER_RELOAD_DELAY_MS = 1500;
const LOST_PAGE_RETRY_MS = 5000;

/** The order in which a wake recovery looks at them. */
const RECOVERED_SURFACES = [
  "engine",
  "main",
  "overlay",
  "overlay-preview",
  "copilot-panel",
] as const;

/**
 * Loads of a surface's page have to share this one instance: it remembers the load under way for
 * each window, and a second coordinator would not know of it.
 */
export const loadSurfacePage = createRendererLoadCoordinator(loadRendererPage);

export async function requestRendererHealth(
  window: BrowserWindow,
  label: RendererSurface,
): Promise<RendererHealth> {
  // An ordinary bad answer instead of an error, so that a poll goes on asking until its deadline.
  if (!windowState.registry) return { ok: false, reason: "registry-unavailable" };
  return windowState.registry.requestRendererHealth(window, label, WAKE_RENDERER_HEALTH_TIMEOUT_MS);
}

/** The panel's page is healthy before it can take a conversation: it says itself when it can. */
function reportHealthyPage(label: RendererSurface): void {
  if (label !== "copilot-panel") reportPageReady(label);
}

/** Also a load that failed because the page's process ended: nothing else would try again. */
function isRetryable(error: unknown): boolean {
  // A timeout or an unhealthy page may pass with a fresh load. A development server has already
  // had its full 45 seconds, so its absence ends the retries.
  if (error instanceof RendererRecoveryError) {
    return error.health?.reason !== "dev-server-unavailable";
  }
  // A file that is not there will not be there for the next attempt either.
  return !errorMessage(error).startsWith(RENDERER_ASSET_NOT_FOUND);
}

async function attemptReload(
  window: BrowserWindow,
  label: RendererSurface,
  { isLast }: { isLast: boolean },
): Promise<boolean> {
  // Waits before the attempt's own timeout starts, so that a slow server doesn't use it up.
  await waitForDevRendererServer(developmentOrigin());
  // The window may have closed during that wait. False ends the whole recovery without a retry.
  if (window.isDestroyed() || windowState.appQuitting) return false;
  const page = window.webContents;
  const attempt = new AbortController();
  const loadAndConfirm = async () => {
    await loadSurfacePage(window, SURFACE_PAGES[label]);
    // This limit starts only after the load, so the one around the whole attempt, which covers
    // load and health together, runs out first.
    await waitForRendererReady({
      check: () => requestRendererHealth(window, label),
      timeoutMs: WAKE_RENDERER_RELOAD_ATTEMPT_TIMEOUT_MS,
      signal: attempt.signal,
    });
  };
  // A page without a process never answers, and each wait for one takes seconds.
  const processLost = Promise.withResolvers<never>();
  const loseProcess = () =>
    processLost.reject(new Error(`${label} renderer process ended while it loaded.`));
  page.once("render-process-gone", loseProcess);
  try {
    // The race also handles whichever promise rejects late, so a process that ends after the
    // attempt was decided causes no unhandled rejection.
    await withRendererRecoveryTimeout(Promise.race([loadAndConfirm(), processLost.promise]), {
      timeoutMs: WAKE_RENDERER_RELOAD_ATTEMPT_TIMEOUT_MS,
      message: `${label} renderer reload timed out.`,
      onTimeout: () => {
        page.stop();
        // A hung page takes no new document however often it is asked: its process has to go first.
        // With no attempt to follow, its end would only start the next recovery.
        if (!isLast) page.forcefullyCrashRenderer();
      },
    });
    return true;
  } finally {
    page.off("render-process-gone", loseProcess);
    // A lost race stops nothing by itself. Without the abort, this attempt's health poll would run
    // on beside the next one; without the cancel, the next attempt would join this one's stuck
    // load.
    attempt.abort();
    loadSurfacePage.cancel(window);
  }
}

async function reloadRendererWindowAfterWake(
  window: BrowserWindow,
  label: RendererSurface,
  reason: string,
  health: object,
): Promise<RendererRecoveryResult> {
  const pageName = SURFACE_PAGES[label];
  // A page that was "ready" or "unsure" is reported lost here, before the first attempt, so that
  // listeners need not sit through the retries. For one already "loading" nothing changes.
  reportPageLoading(label, "reload");
  console.warn(`[${label}] wake renderer health failed; reloading ${pageName}.`, {
    reason,
    health,
  });
  // Needs no condition, since each round returns or pauses. With a limit of 3, attempts 1 and 2
  // may be followed by a pause, while a failure of the third answers null.
  for (let attempt = 1; ; attempt += 1) {
    const isLast = attempt >= WAKE_RENDERER_RELOAD_MAX_ATTEMPTS;
    try {
      if (!(await attemptReload(window, label, { isLast }))) return null;
      reportHealthyPage(label);
      console.warn(`[${label}] wake renderer reload completed.`, { pageName, attempt });
      return true;
    } catch (error) {
      const message = errorMessage(error);
      if (isLast || !isRetryable(error)) {
        console.error(`[${label}] wake renderer reload failed:`, message);
        return null;
      }
      const delayMs = WAKE_RENDERER_RELOAD_RETRY_DELAY_MS;
      console.warn(`[${label}] wake renderer reload retry scheduled.`, {
        pageName,
        attempt,
        message,
        delayMs,
      });
      await pause(delayMs);
    }
  }
}

async function recoverRendererWindowAfterWake(
  label: RendererSurface,
  reason: string,
  { forceReload = false, healthOnly = false }: RendererRecoveryOptions,
): Promise<RendererRecoveryResult> {
  const window = getLiveWindow(label);
  if (!window) return null;
  // Whoever forces a reload doesn't care for the old page's answer, and a dead page would cost the
  // probe's whole timeout.
  if (forceReload) return reloadRendererWindowAfterWake(window, label, reason, { forced: true });
  const health = await requestRendererHealth(window, label);
  if (health.ok) {
    reportHealthyPage(label);
    console.info(`[${label}] wake renderer health ok`, health);
    return false;
  }
  // The window may have closed during the probe. With `healthOnly`, a bad answer is only reported:
  // null counts as a failure.
  if (healthOnly || window.isDestroyed()) return null;
  return reloadRendererWindowAfterWake(window, label, health.reason || reason, health);
}

/**
 * A reload confirmed by a health answer clears the supervisor's count, so only null uses up a
 * cycle.
 */
const isHealthyOrReloaded = (result: RendererRecoveryResult) => result !== null;
/** These two prove themselves by painting; until then a reload counts as one more cycle. */
const isHealthy = (result: RendererRecoveryResult) => result === false;

function superviseSurface(
  name: RendererSurface,
  isStableResult: (result: RendererRecoveryResult) => boolean,
): RendererSurfaceSupervisor {
  return createRendererSurfaceSupervisor({
    name,
    isStableResult,
    recover: (reason, options) => recoverRendererWindowAfterWake(name, reason, options),
  });
}

/**
 * Kept per surface, not per window: a new window inherits the cycles that its predecessor used up.
 */
const supervisors: Record<RendererSurface, RendererSurfaceSupervisor> = {
  engine: superviseSurface("engine", isHealthyOrReloaded),
  main: superviseSurface("main", isHealthyOrReloaded),
  overlay: superviseSurface("overlay", isHealthy),
  "overlay-preview": superviseSurface("overlay-preview", isHealthy),
  "copilot-panel": superviseSurface("copilot-panel", isHealthyOrReloaded),
};

export const getRendererSupervisor = (label: RendererSurface): RendererSurfaceSupervisor =>
  supervisors[label];

/**
 * Windows that `bringBackLostPage` is busy with. Held weakly, so that an entry doesn't keep a
 * closed window in memory.
 */
const lostPages = new WeakSet<BrowserWindow>();

/**
 * For a page whose process has ended. Nothing else would try again after a recovery that failed:
 * without memory, each new process ends like the last, and for longer than one recovery takes.
 */
export async function bringBackLostPage(
  window: BrowserWindow,
  label: RendererSurface,
  reason: string,
): Promise<void> {
  // A further crash needs no second loop: the running one sees it through `isCrashed`.
  if (lostPages.has(window)) return;
  lostPages.add(window);
  const isLost = () =>
    !window.isDestroyed() && !windowState.appQuitting && window.webContents.isCrashed();
  while (isLost()) {
    // While the supervisor's circuit is open this answers null at once. The pause below then sets
    // the pace, and a real reload follows when the ten seconds are over.
    await supervisors[label].recover(reason, { forceReload: true });
    if (isLost()) await pause(LOST_PAGE_RETRY_MS);
  }
  // No await lies between the last `isLost` and this line, so no crash event can fall between them
  // and be ignored.
  lostPages.delete(window);
}

let wakeRecovery: Promise<number> | null = null;
let failureDialog: Promise<void> | null = null;

async function runRendererWindowsWakeRecovery(reason: string): Promise<number> {
  // A surface without a live window would answer null and count as failed, so it is left out.
  const checks = RECOVERED_SURFACES.filter((label) => getLiveWindow(label)).map(
    (label): RendererWakeCheck => ({
      label,
      run: () => supervisors[label].recover(reason),
      // A page that failed the first round is only probed here, not put through all the attempts
      // again; a healthy answer still clears its failure.
      verify: ({ allowReload }) =>
        supervisors[label].recover(`${reason}:verify`, { healthOnly: !allowReload }),
    }),
  );
  const { reloadedCount } = await coordinateRendererWakeRecovery({
    checks,
    overlayVisible: getLiveWindow("overlay")?.isVisible() ?? false,
    reloadHiddenOverlay: () =>
      supervisors.overlay.recover(`${reason}:sibling-renderer-reloaded`, { forceReload: true }),
    onRejected: (_label, error) =>
      console.warn("Wake renderer recovery check failed:", errorMessage(error)),
  });
  return reloadedCount;
}

/** Looks after every window once the computer is awake; answers how many pages were reloaded. */
export function recoverRendererWindowsAfterWake(
  reason = "wake",
  { onStart }: { onStart?: () => void } = {},
): Promise<number> {
  // The later caller shares the count or the failure of the first; its `onStart` is not called.
  if (wakeRecovery) {
    console.warn("Wake renderer recovery coalesced.", { reason });
    return wakeRecovery;
  }
  // Until it has answered, a hotkey would start a recording in a page that may be dead.
  doubtPage("engine");
  const recover = async () => {
    try {
      // Inside the `try`, so that a callback that throws can't leave `wakeRecovery` set for good.
      onStart?.();
      return await runRendererWindowsWakeRecovery(reason);
    } catch (error) {
      // Not awaited: the caller learns of the failure at once, not when the user has answered.
      void showRendererRecoveryFailure(
        error instanceof RendererRecoveryError ? error.surfaces : [],
      );
      throw error;
    } finally {
      // Whatever happened, the next wake must find the way free.
      wakeRecovery = null;
    }
  };
  // Starts in a later turn, so that `finally` above cannot run before the assignment.
  wakeRecovery = Promise.resolve().then(recover);
  return wakeRecovery;
}

function showRendererRecoveryFailure(surfaces: readonly string[]): Promise<void> {
  // One dialog at a time; a failure that comes while it is open joins it.
  if (failureDialog) return failureDialog;
  if (windowState.appQuitting) return Promise.resolve();
  console.error("Renderer recovery needs attention.", { surfaces });
  // A dialog that could not be shown counts as "Later", so the chain still reaches the reset
  // below.
  failureDialog = askToRecoverAgain()
    .catch((error) => {
      console.error("Failed to show renderer recovery error:", errorMessage(error));
      return false;
    })
    .then((again) => {
      // Cleared before the retry starts, or a new failure would find the old dialog and show none.
      failureDialog = null;
      if (!again || windowState.appQuitting) return;
      // The failed rounds may have opened circuits, and those would answer the user's retry with
      // null without trying.
      for (const label of RECOVERED_SURFACES) supervisors[label].markStable();
      // A failure opens the next dialog by itself.
      recoverRendererWindowsAfterWake("manual-retry").catch(() => {});
    });
  return failureDialog;
}

async function askToRecoverAgain(): Promise<boolean> {
  const { response } = await dialog.showMessageBox({
    type: "error",
    title: "Tovrin couldn't recover",
    message: "Tovrin couldn't finish loading after waking up.",
    detail: "Try again to restore the app. If this continues, close and reopen Tovrin.",
    buttons: ["Try again", "Later"],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  });
  // The index of "Try again"; dismissing the dialog gives `cancelId`, which is 1.
  return response === 0;
}

/** In a development run, a page whose server went away comes back with the server. */
export function attachDevRendererLoadRecovery(window: BrowserWindow, label: RendererSurface): void {
  if (!developmentOrigin()) return;
  const supervisor = supervisors[label];
  let reloadTimer: NodeJS.Timeout | null = null;

  // A recovery under way answers for the failures that its own load causes.
  const mayReload = () =>
    !window.isDestroyed() && !windowState.appQuitting && !supervisor.isRecovering();
  const reload = async (reason: string) => {
    // Cleared first, so that a failure after this reload can schedule the next.
    reloadTimer = null;
    // In the 1.5 seconds since scheduling, the window may have closed or another recovery begun.
    if (!mayReload()) return;
    const result = await supervisor.recover(reason, { forceReload: true });
    if (result === null) void showRendererRecoveryFailure([label]);
  };
  const scheduleReload = (reason: string) => {
    // A lost server makes many requests fail together: the first sets the timer, the rest change
    // nothing.
    if (reloadTimer || !mayReload()) return;
    if (!isRecoverableDevRendererFailure(reason, developmentOrigin())) return;
    console.warn(
      `[${label}] renderer load failed after wake; reloading ${SURFACE_PAGES[label]} (${reason}).`,
    );
    reloadTimer = setTimeout(() => void reload(reason), DEV_RENDERER_RELOAD_DELAY_MS).unref();
  };

  window.webContents.on("did-fail-load", (_event, errorCode, description, url, isMainFrame) => {
    // A subframe that fails leaves the page itself standing. With an empty description the bare
    // number is passed on, which matches none of the known errors.
    if (isMainFrame) scheduleReload(`${description || errorCode || "unknown"} ${url}`.trim());
  });
  window.webContents.on("console-message", ({ message }) => {
    // This only preselects. "Failed to load resource" is not itself a known error, so such a
    // message leads to a reload only if it also holds one, such as ERR_CONNECTION_REFUSED; a plain
    // 404 does not.
    if (/Failed to (load resource|fetch dynamically imported module)/.test(message)) {
      scheduleReload(message);
    }
  });
  window.on("closed", () => {
    if (reloadTimer) clearTimeout(reloadTimer);
  });
}
