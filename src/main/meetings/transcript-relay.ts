import {
  applyTranscriptChange,
  type MeetingTranscriptChange,
} from "../../shared/meetings/transcript-change.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { onPageLost } from "../surfaces/page-presence.ts";
import { sendToSurface } from "../surfaces/window-state.ts";

const NOTHING_SAID: MeetingTranscriptChange = {
  keptCount: 0,
  utterances: [],
  provisionalUtterances: [],
};

/** Hands the main window what is new, and keeps the whole for one that has just loaded. */
export function register(_ctx: IpcHandlerContext, registry: IpcRegistry): void {
  let transcript = NOTHING_SAID;
  onPageLost("engine", () => {
    transcript = NOTHING_SAID;
  });
  registry.on("meeting-transcript", (_sender, change) => {
    const utterances = applyTranscriptChange(transcript.utterances, change);
    transcript = { ...change, keptCount: 0, utterances };
    sendToSurface("main", "meeting-transcript-changed", change);
  });
  registry.handle("meeting-transcript-get", () => transcript);
}
