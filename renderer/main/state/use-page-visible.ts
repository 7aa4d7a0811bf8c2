import { useSyncExternalStore } from "react";

function subscribeVisibility(listener: () => void): () => void {
  document.addEventListener("visibilitychange", listener);
  return () => document.removeEventListener("visibilitychange", listener);
}

const isPageVisible = () => document.visibilityState === "visible";

/** Whether anybody can see the window: it may be minimized, closed to the tray, or covered. */
export const usePageVisible = (): boolean =>
  useSyncExternalStore(subscribeVisibility, isPageVisible);
