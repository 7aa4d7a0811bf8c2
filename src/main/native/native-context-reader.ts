import { trimmed } from "../../shared/trimmed.ts";
import { createPerCommandHelper } from "./per-command-helper.ts";

/** The text around the caret of the focused control, as the program answers "cursor_context". */
export type CursorContext = {
  success?: boolean;
  /** "ok" when the context was read. */
  status?: string;
  error?: string;
  method?: string;
  beforeTextBase64?: string;
  afterTextBase64?: string;
  focusedElement?: { frameworkId?: string; controlType?: string };
};

export const {
  prepare: prepareNativeContextReader,
  exec: execNativeContextReaderJson,
  stop: stopNativeContextReader,
} = createPerCommandHelper<"active_window" | "selected_text" | "cursor_context">("context-reader");

/** Texts come encoded, so that no character of them can break a line. */
export function decodeBase64Utf8(value: unknown): string {
  return Buffer.from(trimmed(value), "base64").toString("utf8");
}
