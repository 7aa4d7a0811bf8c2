import { errorMessage } from "../../shared/errors/error-message.ts";

const INTERACTIVE_DELAY_MS = 750;

interface StartupBackgroundTask {
  name: string;
  run: () => unknown;
}

interface StartupBackgroundOptions {
  /** Started together when the main page has mounted. */
  mountedTasks?: readonly StartupBackgroundTask[];
  /** Run one after another, once the main page has mounted and can be used. */
  interactiveTasks?: readonly StartupBackgroundTask[];
  interactiveDelayMs?: number;
  delay?: (ms: number) => Promise<void>;
  logger?: Pick<Console, "warn">;
}

const waitWithoutHolding = (ms: number): Promise<void> =>
  new Promise((resolve) => {
    setTimeout(resolve, ms).unref();
  });

/** Work that the first window does not need, in two waves, each at most once per process. */
export function createStartupBackgroundCoordinator({
  mountedTasks = [],
  interactiveTasks = [],
  interactiveDelayMs = INTERACTIVE_DELAY_MS,
  delay = waitWithoutHolding,
  logger = console,
}: StartupBackgroundOptions) {
  let mountedStarted = false;
  let interactiveRequested = false;
  let interactiveStarted = false;
  let mountedSettled = Promise.resolve();
  let interactiveSettled = Promise.resolve();

  async function runTask({ name, run }: StartupBackgroundTask): Promise<void> {
    try {
      await run();
    } catch (error) {
      const message = errorMessage(error);
      logger.warn(`[startup] background task '${name || "unnamed"}' failed:`, message);
    }
  }

  async function runInteractiveTasks(): Promise<void> {
    await delay(Math.max(0, interactiveDelayMs));
    for (const task of interactiveTasks) await runTask(task);
  }

  function beginInteractive(): void {
    if (interactiveStarted || !interactiveRequested || !mountedStarted) return;
    interactiveStarted = true;
    interactiveSettled = runInteractiveTasks();
  }

  return {
    startMounted(): boolean {
      if (mountedStarted) return false;
      mountedStarted = true;
      mountedSettled = Promise.all(mountedTasks.map(runTask)).then(() => {});
      beginInteractive();
      return true;
    },
    startInteractive(): boolean {
      if (interactiveRequested) return false;
      interactiveRequested = true;
      beginInteractive();
      return true;
    },
    hasMountedStarted: () => mountedStarted,
    hasInteractiveStarted: () => interactiveStarted,
    whenMountedSettled: () => mountedSettled,
    whenInteractiveSettled: () => interactiveSettled,
  };
}

export type StartupBackgroundCoordinator = ReturnType<typeof createStartupBackgroundCoordinator>;
