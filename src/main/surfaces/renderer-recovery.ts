import { RendererRecoveryError } from "./renderer-recovery-error.ts";

/** A lost development server, or a network that went away while the computer slept. */
const DEV_RENDERER_RECOVERABLE_ERRORS = [
  "ERR_NETWORK_IO_SUSPENDED",
  "ERR_NETWORK_CHANGED",
  "ERR_CONNECTION_REFUSED",
  "ERR_CONNECTION_RESET",
  "ERR_CONNECTION_CLOSED",
  "ERR_ABORTED",
  "ERR_FAILED",
  "Failed to fetch dynamically imported module",
];

export function isRecoverableDevRendererFailure(
  message: string,
  developmentOrigin: string,
): boolean {
  return (
    developmentOrigin !== "" &&
    DEV_RENDERER_RECOVERABLE_ERRORS.some((known) => message.includes(known))
  );
}

interface RendererLoadCoordinator<Window extends object> {
  (window: Window, pageName: string): Promise<void>;
  /** A stopped navigation may never settle, so the next attempt must not wait for it. */
  cancel: (window: Window) => void;
}

/** One load per window at a time; whoever asks meanwhile waits for the one under way. */
export function createRendererLoadCoordinator<Window extends object>(
  load: (window: Window, pageName: string) => Promise<void>,
): RendererLoadCoordinator<Window> {
  const loads = new WeakMap<Window, Promise<void>>();

  const coordinate = (window: Window, pageName: string): Promise<void> => {
    const underWay = loads.get(window);
    if (underWay) return underWay;
    const started = Promise.resolve()
      .then(() => load(window, pageName))
      .finally(() => {
        if (loads.get(window) === started) loads.delete(window);
      });
    loads.set(window, started);
    return started;
  };
  return Object.assign(coordinate, { cancel: (window: Window) => void loads.delete(window) });
}

export function withRendererRecoveryTimeout<Result>(
  promise: Promise<Result>,
  { timeoutMs, message, onTimeout }: { timeoutMs: number; message: string; onTimeout: () => void },
): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      try {
        onTimeout();
      } catch {
        // The attempt is over either way.
      }
      reject(new RendererRecoveryError("RENDERER_RECOVERY_TIMEOUT", message));
    }, timeoutMs).unref();
    promise.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** False: was healthy. True: was reloaded and is healthy. Null: failed, refused or no window. */
export type RendererRecoveryResult = boolean | null;

export interface RendererWakeCheck {
  label: string;
  run: () => Promise<RendererRecoveryResult>;
  verify: (options: { allowReload: boolean }) => Promise<RendererRecoveryResult>;
}

/** While the overlay is hidden, a sibling's reload can leave its page without a picture. */
function shouldReloadHiddenOverlayAfterWake(
  reloadedSurfaces: readonly string[],
  overlayVisible: boolean,
): boolean {
  return (
    overlayVisible !== true &&
    reloadedSurfaces.some((label) => label === "main" || label === "overlay-preview")
  );
}

export async function coordinateRendererWakeRecovery(options: {
  checks: readonly RendererWakeCheck[];
  overlayVisible: boolean;
  reloadHiddenOverlay: () => Promise<RendererRecoveryResult>;
  onRejected: (label: string, error: unknown) => void;
}): Promise<{ reloadedCount: number; reloadedSurfaces: string[] }> {
  const reloaded = new Set<string>();
  const failed = new Set<string>();

  const settle = async (
    label: string,
    recovery: () => Promise<RendererRecoveryResult>,
  ): Promise<[string, RendererRecoveryResult]> => {
    try {
      return [label, await recovery()];
    } catch (error) {
      options.onRejected(label, error);
      return [label, null];
    }
  };
  const note = ([label, result]: [string, RendererRecoveryResult]) => {
    if (typeof result === "boolean") failed.delete(label);
    else failed.add(label);
    if (result) reloaded.add(label);
  };

  const first = await Promise.all(options.checks.map(({ label, run }) => settle(label, run)));
  first.forEach(note);
  if (shouldReloadHiddenOverlayAfterWake([...reloaded], options.overlayVisible)) {
    const [, result] = await settle("overlay", options.reloadHiddenOverlay);
    if (result === null) failed.add("overlay");
    if (result) reloaded.add("overlay");
  }

  // A page can start another navigation after its first healthy answer, so look at all of them
  // again once everything has settled.
  const verified = await Promise.all(
    options.checks.map(({ label, verify }) =>
      settle(label, () => verify({ allowReload: !failed.has(label) })),
    ),
  );
  verified.forEach(note);

  if (failed.size > 0) {
    throw new RendererRecoveryError(
      "RENDERER_RECOVERY_FAILED",
      `Renderer recovery failed: ${[...failed].join(", ")}.`,
      { surfaces: [...failed] },
    );
  }
  return { reloadedCount: reloaded.size, reloadedSurfaces: [...reloaded] };
}
