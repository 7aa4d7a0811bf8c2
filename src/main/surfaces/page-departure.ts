import type { WebContents } from "electron";

/** Calls back when the page that runs now is over: closed, crashed or loading anew. */
export function whenPageLeaves(page: WebContents, onLeave: () => void): () => void {
  const stop = () => {
    page.off("did-start-loading", leave);
    page.off("render-process-gone", leave);
    page.off("destroyed", leave);
  };
  const leave = () => {
    stop();
    onLeave();
  };
  page.on("did-start-loading", leave);
  page.on("render-process-gone", leave);
  page.on("destroyed", leave);
  return stop;
}
