import "../ui/theme.css";
import "./overlay-preview.css";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import { startPageCrashReporting } from "../ui/page-crash-reporting.ts";
import { OverlayPreviewView } from "./overlay-preview-view.tsx";
import { normalizeOverlayPreviewState } from "./preview-view-state.ts";

startPageCrashReporting("overlay-preview");

const container = document.getElementById("root");
if (!container) throw new Error("Missing renderer root node.");

let view = normalizeOverlayPreviewState({});
const listeners = new Set<() => void>();
const store = {
  getView: () => view,
  subscribe(listener: () => void) {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
};

flushSync(() => createRoot(container).render(<OverlayPreviewView store={store} />));
bridge().registerRendererHealth("overlay-preview");
bridge().onOverlayPreviewState((payload) => {
  view = normalizeOverlayPreviewState(payload);
  for (const listener of listeners) listener();
});
