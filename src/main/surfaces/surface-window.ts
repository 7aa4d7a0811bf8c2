import path from "node:path";
import {
  app,
  type BrowserWindow,
  type WebContentsConsoleMessageEventParams,
  type WebPreferences,
} from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { type RendererSurface, SURFACE_PAGES } from "../../shared/ipc/surface-pages.ts";
import { reportPageGone, reportPageLoading } from "./page-presence.ts";
import { lockToSurfacePage } from "./renderer-page-loader.ts";
import {
  attachDevRendererLoadRecovery,
  bringBackLostPage,
  getRendererSupervisor,
  loadSurfacePage,
} from "./surface-recovery.ts";
import { windowState } from "./window-state.ts";

/** Isolation that every page of the application shares, bridge or no bridge. */
export const ISOLATED_WEB_PREFERENCES: WebPreferences = Object.freeze({
  contextIsolation: true,
  nodeIntegration: false,
  sandbox: true,
  spellcheck: false,
});

export const RENDERER_WEB_PREFERENCES: WebPreferences = Object.freeze({
  ...ISOLATED_WEB_PREFERENCES,
  preload: path.join(app.getAppPath(), "src/preload/bridge.cjs"),
});

/** Makes the window the surface's own: from here on its page is trusted, and followed. */
export function adoptSurfaceWindow(window: BrowserWindow, surface: RendererSurface): void {
  windowState.windows[surface] = window;
  lockToSurfacePage(window, surface);
  const page = window.webContents;
  page.on("did-start-loading", () => reportPageLoading(surface, "loading"));
  page.on("render-process-gone", (_event, details) =>
    reportPageGone(surface, `render-process-gone:${details?.reason || "unknown"}`),
  );
  window.on("closed", () => {
    if (windowState.windows[surface] !== window) return;
    windowState.windows[surface] = null;
    reportPageGone(surface, "closed");
  });
}

export function startLoadingSurfacePage(window: BrowserWindow, surface: RendererSurface): void {
  attachDevRendererLoadRecovery(window, surface);
  loadSurfacePage(window, SURFACE_PAGES[surface]).catch((error) => {
    console.error(`Failed to load ${surface.replace("-", " ")} renderer:`, errorMessage(error));
  });
}

type ConsoleLine = Pick<WebContentsConsoleMessageEventParams, "level" | "message">;

/** Writes what the page logs into the controller's log, each line at its own level. */
export function relayPageConsole(
  window: BrowserWindow,
  tag: string,
  isWanted: (line: ConsoleLine) => boolean = () => true,
): void {
  window.webContents.on("console-message", ({ level, message, sourceId, lineNumber }) => {
    if (!isWanted({ level, message })) return;
    const write =
      { debug: console.debug, info: console.info, warning: console.warn, error: console.error }[
        level
      ] ?? console.log;
    write(`[${tag}] ${message} (${sourceId || "unknown"}:${lineNumber || 0})`);
  });
}

interface PageFailureOptions {
  /** Stands before each log line. */
  tag: string;
  /** What the line about a hanging page calls it. */
  hungName?: string;
  onProcessGone?: (reason: string) => void;
}

/** Has the surface's supervisor bring the page back after a crash or a hang. */
export function recoverFromPageFailures(
  window: BrowserWindow,
  surface: RendererSurface,
  { tag, hungName = "renderer", onProcessGone }: PageFailureOptions,
): void {
  window.webContents.on("render-process-gone", (_event, details) => {
    const reason = details?.reason || "unknown";
    onProcessGone?.(reason);
    console.error(`[${tag}] process gone:`, reason);
    if (reason !== "clean-exit") {
      void bringBackLostPage(window, surface, `render-process-gone:${reason}`);
    }
  });
  window.webContents.on("unresponsive", () => {
    console.error(`[${tag}] ${hungName} became unresponsive`);
    void getRendererSupervisor(surface).recover("renderer-unresponsive");
  });
}
