import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import type { Rectangle, Size } from "../../src/shared/overlay/overlay-geometry.ts";

const isDrawn = ({ x, y, width, height }: Rectangle): boolean =>
  [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0;

/** The box around all rectangles, rounded outwards and clipped to the window. */
export function mergeOverlayInteractionRects(
  rects: readonly Rectangle[],
  windowSize: Size,
): Rectangle | null {
  const drawn = rects.filter(isDrawn);
  if (drawn.length === 0) return null;
  const left = Math.max(0, Math.floor(Math.min(...drawn.map(({ x }) => x))));
  const top = Math.max(0, Math.floor(Math.min(...drawn.map(({ y }) => y))));
  const right = Math.min(
    Math.max(0, Math.floor(windowSize.width)),
    Math.ceil(Math.max(...drawn.map(({ x, width }) => x + width))),
  );
  const bottom = Math.min(
    Math.max(0, Math.floor(windowSize.height)),
    Math.ceil(Math.max(...drawn.map(({ y, height }) => y + height))),
  );
  if (right <= left || bottom <= top) return null;
  return { x: left, y: top, width: right - left, height: bottom - top };
}

function measureRegion(root: HTMLElement): Rectangle | null {
  // The mode switcher stands above the pill, outside the root's own box.
  const switcher = root.querySelector('.overlay-mode-switcher[data-visible="true"]');
  const rects = [root, switcher].flatMap((element) => element?.getBoundingClientRect() ?? []);
  return mergeOverlayInteractionRects(rects, { width: innerWidth, height: innerHeight });
}

/**
 * Tells the controller which part of the window takes the pointer, so that clicks beside the pill
 * reach the application below.
 */
export function watchInteractionRegion(root: HTMLElement, isCapturing: () => boolean) {
  let frame: number | null = null;

  function report(): void {
    frame = null;
    const region = measureRegion(root);
    if (region) {
      bridge().overlayReportInteractionRegion({ ...region, capturing: isCapturing() });
    }
  }

  function measure(): void {
    frame ??= requestAnimationFrame(report);
  }

  function measureAfterMove(event: TransitionEvent): void {
    // The pill and its mode switcher slide a little as they appear, which no size observer sees.
    if (event.propertyName === "transform") measure();
  }

  const sizes = new ResizeObserver(measure);
  const changes = new MutationObserver(measure);
  sizes.observe(root);
  changes.observe(root, {
    childList: true,
    subtree: true,
    attributes: true,
    attributeFilter: ["data-visible"],
  });
  addEventListener("resize", measure);
  root.addEventListener("transitionend", measureAfterMove);
  measure();

  return {
    measure,
    stop(): void {
      if (frame !== null) cancelAnimationFrame(frame);
      sizes.disconnect();
      changes.disconnect();
      removeEventListener("resize", measure);
      root.removeEventListener("transitionend", measureAfterMove);
    },
  };
}
