import { errorMessage } from "../../shared/errors/error-message.ts";

const INTERACTIVE_DELAY_MS = 750;

interface StartupBackgroundTask {
  name: string;
  run: () => unknown;
}

interface StartupBackgroundOptions {
  /** Started together when the main page has mounted. */
  mountedTasks: readonly StartupBackgroundTask[];
  /** Run one after another, once the main page has mounted and can be used. */
  interactiveTasks: readonly StartupBackgroundTask[];
}

async function runTask({ name, run }: StartupBackgroundTask): Promise<void> {
  try {
    await run();
  } catch (error) {
    console.warn(`[startup] background task '${name}' failed:`, errorMessage(error));
  }
}

/** Work that the first window does not need, in two waves, each at most once per process. */
export function createStartupBackgroundCoordinator({
  mountedTasks,
  interactiveTasks,
}: StartupBackgroundOptions) {
  let isMounted = false;
  let isInteractive = false;
  let mountedWave: Promise<unknown> = Promise.resolve();
  let interactiveWave: Promise<unknown> = Promise.resolve();

  const hasInteractiveStarted = () => isMounted && isInteractive;

  async function runInteractiveTasks(): Promise<void> {
    await new Promise((resolve) => void setTimeout(resolve, INTERACTIVE_DELAY_MS).unref());
    for (const task of interactiveTasks) await runTask(task);
  }

  function beginInteractive(): void {
    if (hasInteractiveStarted()) interactiveWave = runInteractiveTasks();
  }

  return {
    /** False when it had happened already; so with the next one. */
    startMounted(): boolean {
      if (isMounted) return false;
      isMounted = true;
      mountedWave = Promise.all(mountedTasks.map(runTask));
      beginInteractive();
      return true;
    },
    startInteractive(): boolean {
      if (isInteractive) return false;
      isInteractive = true;
      beginInteractive();
      return true;
    },
    hasMountedStarted: () => isMounted,
    hasInteractiveStarted,
    /** Also settled while the wave has not begun. */
    whenMountedSettled: () => mountedWave,
    whenInteractiveSettled: () => interactiveWave,
  };
}

export type StartupBackgroundCoordinator = ReturnType<typeof createStartupBackgroundCoordinator>;
