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

  async function runInteractiveTasks(): Promise<void> {
    for (const task of interactiveTasks) await runTask(task);
  }

  function beginInteractive(): void {
    if (isMounted && isInteractive) setTimeout(runInteractiveTasks, INTERACTIVE_DELAY_MS).unref();
  }

  return {
    startMounted(): void {
      if (isMounted) return;
      isMounted = true;
      for (const task of mountedTasks) void runTask(task);
      beginInteractive();
    },
    startInteractive(): void {
      if (isInteractive) return;
      isInteractive = true;
      beginInteractive();
    },
  };
}

export type StartupBackgroundCoordinator = ReturnType<typeof createStartupBackgroundCoordinator>;
