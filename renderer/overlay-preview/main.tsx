import "../ui/theme.css";
import "./overlay-preview.css";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import { BASE_OVERLAY_GEOMETRY } from "../../src/shared/overlay/overlay-geometry.ts";
import type { OverlayPreviewState } from "../../src/shared/overlay/overlay-payload.ts";
import { startPageCrashReporting } from "../ui/page-crash-reporting.ts";
import { OverlayPreviewView } from "./overlay-preview-view.tsx";

startPageCrashReporting("overlay-preview");

const container = document.getElementById("root");
if (!container) throw new Error("Missing renderer root node.");

let view: OverlayPreviewState = {
  generation: 0,
  sequence: 0,
  sessionSequence: 0,
  sourceSequence: 0,
  phase: "hidden",
  visible: false,
  text: "",
  mode: "none",
  transcriptFinal: false,
  presentationMode: "compact",
  size: BASE_OVERLAY_GEOMETRY.livePreview,
  css: {},
};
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
  view = payload;
  for (const listener of listeners) listener();
});
