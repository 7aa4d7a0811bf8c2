import { BrowserWindow, type Streams, session } from "electron";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { getActiveWindowInfo } from "../native/active-window.ts";
import { captureDesktopSourceThumbnail, listDesktopSources } from "./desktop-sources.ts";
import { captureSelectedTextFromRequestedSource } from "./selected-text-source.ts";

/** What pages may see of the desktop, and what of it they may hear. */
export function register(_ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.handle("get-active-window-info", () => getActiveWindowInfo());
  registry.handle("capture-selected-text", ({ sender }, options) =>
    captureSelectedTextFromRequestedSource(BrowserWindow.fromWebContents(sender), options),
  );
  registry.handle("get-desktop-sources", (_sender, types, options) =>
    listDesktopSources(types, options),
  );
  registry.handle("capture-desktop-source-thumbnail", (_sender, request) =>
    captureDesktopSourceThumbnail(request),
  );
  session.defaultSession.setDisplayMediaRequestHandler((request, answer) =>
    answer(resolveDisplayMediaStreams(request)),
  );
}

/**
 * Meetings hear what the computer plays. A page can't ask for sound alone, so it is shown itself;
 * no screen is ever captured this way.
 */
export function resolveDisplayMediaStreams({
  frame,
  videoRequested,
  audioRequested,
}: Pick<
  Electron.DisplayMediaRequestHandlerHandlerRequest,
  "frame" | "videoRequested" | "audioRequested"
>): Streams {
  if (frame && videoRequested && audioRequested) return { video: frame, audio: "loopback" };
  // Refuses. An empty record would do so too, but the shell would throw as well.
  return null as unknown as Streams;
}
