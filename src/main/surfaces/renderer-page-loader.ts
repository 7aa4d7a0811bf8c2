import { existsSync } from "node:fs";
import path from "node:path";
import { app, type BrowserWindow } from "electron";
import type { RendererSurface } from "../../shared/ipc/surface-pages.ts";
import { getRendererSurfaceFromUrl, RENDERER_ORIGIN_VARIABLE } from "../ipc/registry.ts";

export const rendererDistDir = () => path.join(app.getAppPath(), "renderer-dist");

/**
 * Where the pages come from in a development run; empty otherwise. An installed application must
 * never load pages from an address that the environment names.
 */
export function developmentOrigin(): string {
  const origin = app.isPackaged ? "" : process.env[RENDERER_ORIGIN_VARIABLE];
  return (origin ?? "").trim().replace(/\/+$/, "");
}

export const RENDERER_ASSET_NOT_FOUND = "Renderer asset not found";

export async function loadRendererPage(window: BrowserWindow, pageName: string): Promise<void> {
  const origin = developmentOrigin();
  if (origin) return window.loadURL(`${origin}/${pageName}`);
  const pagePath = path.join(rendererDistDir(), pageName);
  if (!existsSync(pagePath)) throw new Error(`${RENDERER_ASSET_NOT_FOUND}: ${pagePath}`);
  return window.loadFile(pagePath);
}

/** Keeps a window on its own page: whatever runs there holds the bridge to the controller. */
export function lockToSurfacePage(window: BrowserWindow, surface: RendererSurface): void {
  const page = window.webContents;
  const ownPage = {
    rendererOrigin: developmentOrigin(),
    rendererDistDir: rendererDistDir(),
    isPackaged: app.isPackaged,
    expectedSurface: surface,
  };
  page.setWindowOpenHandler(() => ({ action: "deny" }));
  page.on("will-navigate", (event) => {
    if (getRendererSurfaceFromUrl(event.url, ownPage)) return;
    event.preventDefault();
    console.warn(`[security] blocked ${surface} navigation`);
  });
  page.on("will-attach-webview", (event) => event.preventDefault());
}
