import type { OverlayGeometry } from "../../../shared/overlay/overlay-geometry.ts";

function escapeHtml(text = ""): string {
  return text
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;")
    .replaceAll('"', "&quot;");
}

/** One document that needs nothing else: at this moment no page of the application may be there. */
export function buildStartupHotkeyToastHtml(options: {
  title?: string;
  message?: string;
  geometry: Pick<OverlayGeometry, "css">;
}): string {
  const properties = Object.entries(options.geometry.css)
    .map(([name, value]) => `${name}:${value};`)
    .join("");
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>${escapeHtml(options.title)}</title>
<style>
* { box-sizing: border-box; margin: 0; }
html, body {
  height: 100%; overflow: hidden; background: transparent;
  pointer-events: none; user-select: none;
}
.card {
  ${properties}
  height: 100%; display: flex; align-items: center; gap: 8px; padding: 0 12px;
  border-radius: var(--overlay-effective-radius);
  background: #141512; color: #f2f0e8; font-family: system-ui, sans-serif;
}
.icon {
  flex: none; width: 16px; height: 16px; border: 1px solid currentColor; border-radius: 50%;
  font-size: 10px; line-height: 14px; text-align: center;
}
.copy { min-width: 0; }
.copy p { overflow: hidden; white-space: nowrap; text-overflow: ellipsis; }
.title { font-size: 12px; font-weight: 600; line-height: 15px; }
.message { font-size: 11px; line-height: 14px; opacity: 0.75; }
</style>
</head>
<body>
<div class="card" role="status">
<span class="icon" aria-hidden="true">i</span>
<div class="copy">
<p class="title">${escapeHtml(options.title)}</p>
<p class="message">${escapeHtml(options.message)}</p>
</div>
</div>
</body>
</html>`;
}
