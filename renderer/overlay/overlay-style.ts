import type { OverlayConfig } from "../../src/shared/overlay/overlay-config.ts";
import {
  BASE_OVERLAY_GEOMETRY,
  createOverlayGeometry,
  createOverlaySizeForScale,
  type LooseSize,
  normalizeOverlaySize,
  type Size,
} from "../../src/shared/overlay/overlay-geometry.ts";

/** The stage gets the same properties as the pill's root that it centres. */
export function applyOverlaySize(root: HTMLElement, size: LooseSize): void {
  const geometry = createOverlayGeometry(size);
  const properties = {
    "--overlay-configured-width": `${geometry.size.width}px`,
    "--overlay-configured-height": `${geometry.size.height}px`,
    ...geometry.css,
  };
  for (const element of [root, root.parentElement]) {
    for (const [name, value] of Object.entries(properties)) {
      element?.style.setProperty(name, value);
    }
  }
}

export function applyOverlayStyle(root: HTMLElement, style: Partial<OverlayConfig>): void {
  if (Number.isFinite(style.opacity)) {
    root.style.setProperty("--overlay-opacity", String(style.opacity));
  }
  applyOverlaySize(root, style.size ?? createOverlaySizeForScale(1));
}

export function readConfiguredOverlaySize(root: HTMLElement | null): Size {
  const read = (name: string, fallback: number): number => {
    const value = Number.parseFloat(root?.style.getPropertyValue(name) ?? "");
    return Number.isFinite(value) ? value : fallback;
  };
  const { width, height } = BASE_OVERLAY_GEOMETRY.compactTranscription;
  return normalizeOverlaySize({
    width: read("--overlay-configured-width", width),
    height: read("--overlay-configured-height", height),
  });
}
