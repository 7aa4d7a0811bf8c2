/** What the guide leads to: on the product's web site, and the film on the host for large files. */
export const WEB_CONTENT_PATHS = {
  helpCenter: "/help",
  captions: "/captions/tovrin-demo-en.vtt",
  film: "/marketing/tovrin-demo.mp4",
} as const;

/** Its host is set when the application is built; on a development machine one service plays both. */
export const getFilmAddress = (webBaseUrl: string): string =>
  (import.meta.env?.RENDERER_VITE_MEDIA_BASE_URL || webBaseUrl) + WEB_CONTENT_PATHS.film;
