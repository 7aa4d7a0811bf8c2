/** What the guide leads to: on the product's web site, and the film on the host for large files. */
export const WEB_CONTENT_PATHS = {
  helpCenter: "/help",
  captions: "/captions/tovrin-demo-en.vtt",
  film: "/marketing/tovrin-demo.mp4",
} as const;
