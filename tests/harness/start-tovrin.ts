import type { RendererSurface } from "../../src/shared/ipc/surface-pages.ts";
import { SURFACE_PAGES } from "../../src/shared/ipc/surface-pages.ts";
import { buildApp } from "./build-app.ts";
import { type ShellOptions, type ShellRun, startShell, waitFor } from "./start-shell.ts";

type WindowState = Awaited<ReturnType<ShellRun["shell"]["windows"]>>[number];

export interface TovrinRun extends ShellRun {
  /** The window that shows a surface, once it does. */
  window(surface: RendererSurface): Promise<WindowState>;
  /** Runs code in a surface's page; promises are awaited, answers come as plain values. */
  inPage<Answer = unknown>(surface: RendererSurface, code: string): Promise<Answer>;
  screenshot(surface: RendererSurface, file: string): Promise<void>;
}

/** The built application as it is shipped, under the development shell, with a home of its own. */
export function startTovrin(options: ShellOptions = {}, appFolder = buildApp()): TovrinRun {
  const run = startShell(appFolder, options);
  const window = (surface: RendererSurface) =>
    waitFor(`the ${surface} window`, async () =>
      (await run.shell.windows()).find(({ url }) => url.endsWith(`/${SURFACE_PAGES[surface]}`)),
    );
  return {
    ...run,
    window,
    inPage: async <Answer>(surface: RendererSurface, code: string) =>
      (await run.shell.evaluate((await window(surface)).id, code)) as Answer,
    screenshot: async (surface, file) => run.shell.screenshot((await window(surface)).id, file),
  };
}
