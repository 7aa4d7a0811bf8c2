import { existsSync } from "node:fs";
import path from "node:path";
import type { BrowserWindow } from "electron";
import type { RendererSurface } from "../../shared/ipc/surface-pages.ts";
import { type getRendererSurfaceFromUrl, RENDERER_ORIGIN_VARIABLE } from "../ipc/registry.ts";

export function normalizeRendererBaseUrl(value: unknown): string {
  return typeof value === "string" ? value.trim().replace(/\/+$/, "") : "";
}

/** Where the pages come from in a development run; empty otherwise. */
export function getRendererBaseUrl(value: unknown = process.env[RENDERER_ORIGIN_VARIABLE]): string {
  return normalizeRendererBaseUrl(value);
}

export function resolveRendererPath(rendererDistDir: string, pageName: string): string {
  return path.join(rendererDistDir, pageName);
}

export async function loadRendererPage(
  window: Pick<BrowserWindow, "loadURL" | "loadFile">,
  pageName: string,
  options: { rendererBaseUrl?: string; rendererDistDir: string },
): Promise<void> {
  const baseUrl = normalizeRendererBaseUrl(options.rendererBaseUrl);
  if (baseUrl) return window.loadURL(`${baseUrl}/${pageName}`);
  const pagePath = resolveRendererPath(options.rendererDistDir, pageName);
  if (!existsSync(pagePath)) throw new Error(`Renderer asset not found: ${pagePath}`);
  return window.loadFile(pagePath);
}

export interface RendererAddressOptions {
  rendererOrigin: string;
  rendererDistDir: string;
  isPackaged: boolean;
  getRendererSurfaceFromUrl?: typeof getRendererSurfaceFromUrl;
}

export function isAllowedRendererUrl(
  urlText: string,
  expectedSurface: RendererSurface,
  options: RendererAddressOptions,
): boolean {
  const surface = options.getRendererSurfaceFromUrl?.(urlText, {
    rendererOrigin: normalizeRendererBaseUrl(options.rendererOrigin),
    rendererDistDir: options.rendererDistDir,
    isPackaged: options.isPackaged,
    expectedSurface,
  });
  return Boolean(surface);
}

/** Keeps a window on its own page: whatever runs there holds the bridge to the controller. */
export function attachRendererWindowSecurity(
  window: BrowserWindow,
  surface: RendererSurface,
  options: RendererAddressOptions,
): boolean {
  const page = window.webContents;
  if (!page) return false;
  page.setWindowOpenHandler(() => ({ action: "deny" }));
  page.on("will-navigate", (event) => {
    if (isAllowedRendererUrl(event.url, surface, options)) return;
    event.preventDefault();
    console.warn(`[security] blocked ${surface} navigation`);
  });
  page.on("will-attach-webview", (event) => event.preventDefault());
  return true;
}
