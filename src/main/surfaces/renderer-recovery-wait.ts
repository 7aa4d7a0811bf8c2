/*
 * Polls until a page or the development server gives a good answer or a deadline passes.
 * `waitForRendererReady` is the one loop: it asks, sleeps through `pause` and asks again, and
 * `waitForDevRendererServer` gives it an HTTP probe to ask with. A missed deadline becomes a
 * RENDERER_NOT_READY error that carries the last answer, while an abort ends the wait with the
 * signal's own reason.
 */
import { type RendererHealth, RendererRecoveryError } from "./renderer-recovery-error.ts";

const READY_POLL_INTERVAL_MS = 250;
const DEV_SERVER_TIMEOUT_MS = 45_000;
const DEV_SERVER_POLL_INTERVAL_MS = 1000;
const DEV_SERVER_REQUEST_TIMEOUT_MS = 2000;
const DEV_SERVER_CLIENT_PATH = "/@vite/client";

interface RendererReadyWait<Health extends RendererHealth> {
  check: () => Promise<Health> | Health;
  timeoutMs: number;
  intervalMs?: number;
  signal?: AbortSignal;
}

/**
 * The signal must not be aborted on entry, since the listener hears only a later abort; the loop
 * below checks it right before each pause.
 */
export function pause(durationMs: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const onAbort = () => {
      clearTimeout(timer);
      reject(signal?.reason ?? new Error("Renderer recovery cancelled."));
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener("abort", onAbort);
      resolve();
    }, durationMs).unref();
    signal?.addEventListener("abort", onAbort, { once: true });
  });
}

/** The first good answer of `check`, which is asked at least once. */
export async function waitForRendererReady<Health extends RendererHealth>({
  check,
  timeoutMs,
  intervalMs = READY_POLL_INTERVAL_MS,
  signal,
}: RendererReadyWait<Health>): Promise<Health> {
  const deadlineMs = Date.now() + timeoutMs;
  for (;;) {
    signal?.throwIfAborted();
    const health = await check();
    signal?.throwIfAborted();
    if (health.ok) return health;
    const remainingMs = deadlineMs - Date.now();
    // With 100 ms left and an interval of 250, the pause lasts 100; the deadline has then passed,
    // and the last answer is thrown without another probe.
    if (remainingMs > 0) await pause(Math.min(intervalMs, remainingMs), signal);
    if (Date.now() >= deadlineMs) {
      const reason = health.reason || "timeout";
      throw new RendererRecoveryError(
        "RENDERER_NOT_READY",
        `Renderer did not become ready (${reason}).`,
        { health },
      );
    }
  }
}

/** A server that has sent only headers may still be starting, so the whole script is read. */
async function isDevServerUp(origin: string): Promise<boolean> {
  try {
    const response = await fetch(`${origin}${DEV_SERVER_CLIENT_PATH}`, {
      cache: "no-store",
      signal: AbortSignal.timeout(DEV_SERVER_REQUEST_TIMEOUT_MS),
    });
    return response.ok && (await response.text()).length > 0;
  } catch {
    return false;
  }
}

export async function waitForDevRendererServer(origin: string): Promise<void> {
  // Outside a development run there is no server to wait for.
  if (!origin) return;
  await waitForRendererReady({
    check: async () => ({
      ok: await isDevServerUp(origin),
      reason: "dev-server-unavailable",
    }),
    timeoutMs: DEV_SERVER_TIMEOUT_MS,
    intervalMs: DEV_SERVER_POLL_INTERVAL_MS,
  });
}
