export type DesktopSourceType = "window" | "screen";

export type ThumbnailSize = { width: number; height: number };

/** A window or screen that can be captured. */
export type DesktopSource = {
  id: string;
  name: string;
  displayId: string;
  thumbnailDataUrl: string | null;
  /** The native window handle; null for a screen. */
  hwnd: string | null;
  /** Such as a film: it is listed before the window that somebody works in. */
  isKeptOnTop?: true;
  appName: string;
  windowTitle: string;
  appIconDataUrl: string;
};

export type DesktopSourcesOptions = {
  types?: DesktopSourceType[];
  includeThumbnails?: boolean;
  includeWindowMeta?: boolean;
  includeWindowIcons?: boolean;
  thumbnailSize?: ThumbnailSize;
};

export type DesktopSourceThumbnailRequest = { sourceId: string; thumbnailSize?: ThumbnailSize };

export type DesktopSourceThumbnailResult = {
  sourceId: string;
  thumbnailDataUrl: string | null;
  reason: "" | "invalid-source" | "source-unavailable" | "not-capturable" | "capture-failed";
  /** What to tell the user; empty on success. */
  message: string;
};
