import type { RendererSurface } from "../../shared/ipc/surface-pages.ts";
import { createNotice } from "../../shared/notice.ts";

/** "unsure" is a page that was there before the computer slept and has not answered since. */
type Presence = "absent" | "loading" | "ready" | "unsure";

const presences = new Map<RendererSurface, Presence>();
const ready = createNotice<RendererSurface>("Page ready");
const lost = createNotice<{ surface: RendererSurface; reason: string }>("Page lost");

function move(surface: RendererSurface, next: Presence, reason = ""): void {
  const previous = presences.get(surface) ?? "absent";
  if (next === previous) return;
  presences.set(surface, next);
  if (next === "ready") ready.emit(surface);
  else if (next !== "unsure" && previous !== "absent") lost.emit({ surface, reason });
}

export const isPageReady = (surface: RendererSurface): boolean =>
  presences.get(surface) === "ready";

/** Its process or its window has ended, and no other page is on its way yet. */
export const isPageGone = (surface: RendererSurface): boolean =>
  presences.get(surface) === "absent";

export const reportPageReady = (surface: RendererSurface): void => move(surface, "ready");

export const reportPageLoading = (surface: RendererSurface, reason: "loading" | "reload"): void =>
  move(surface, "loading", reason);

export const reportPageGone = (surface: RendererSurface, reason: string): void =>
  move(surface, "absent", reason);

export function doubtPage(surface: RendererSurface): void {
  if (isPageReady(surface)) move(surface, "unsure");
}

/** `listener` runs once for each page that says it is there, or answers again after a sleep. */
export function onPageReady(surface: RendererSurface, listener: () => void): () => void {
  return ready.subscribe((readySurface) => {
    if (readySurface === surface) listener();
  });
}

/** `listener` runs once for each page that has ended, and with it all that only the page held. */
export function onPageLost(
  surface: RendererSurface,
  listener: (reason: string) => void,
): () => void {
  return lost.subscribe((loss) => {
    if (loss.surface === surface) listener(loss.reason);
  });
}
