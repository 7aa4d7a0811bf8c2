/*
 * Shapes the context captured for a question into the record the cloud service gets. Missing parts
 * are tolerated: a name that is no string is left out, a selection counts only when marked
 * available, and no screenshots give an empty image list.
 */
import type { V2Context } from "../cloud/protocol.ts";
import type { ActiveWindowInfo } from "../native/active-window-info.ts";
import type { SelectedTextReading } from "../native/selected-text-capture.ts";
import type { ContextStatus } from "./panel-messages.ts";

type CopilotContext = {
  windowInfo?: Partial<Pick<ActiveWindowInfo, "processName" | "title">> | null;
  selectedText?: Pick<SelectedTextReading, "available" | "text"> | null;
  /** Addresses that begin with "data:image/". */
  screenshotDataUrls?: readonly string[];
  contextStatus?: ContextStatus | null;
};

/** What the cloud service is told of the place where a question was asked. */
export function buildV2Context(context: CopilotContext): V2Context {
  const { windowInfo, selectedText, screenshotDataUrls = [], contextStatus } = context;
  // Null and undefined both become an empty record, so the app part then holds just its platform.
  const { processName, title } = windowInfo ?? {};
  return {
    ...(contextStatus ? { capture: contextStatus } : {}),
    app: {
      platform: "windows",
      ...(typeof processName === "string" ? { processName } : {}),
      ...(typeof title === "string" ? { windowTitle: title } : {}),
    },
    editor: selectedText?.available ? { selectedText: selectedText.text } : {},
    screen: { images: screenshotDataUrls.map((data) => ({ mediaType: "image/*", data })) },
  };
}
