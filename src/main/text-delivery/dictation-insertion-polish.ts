import { errorMessage } from "../../shared/errors/error-message.ts";
import { appendTraceDetailTiming } from "../../shared/history/history-entry-payload.ts";
import type { TraceDetail } from "../../shared/history/trace-detail.ts";
import { trimmed } from "../../shared/trimmed.ts";
import {
  type CursorContext,
  decodeBase64Utf8,
  execNativeContextReaderJson,
} from "../native/native-context-reader.ts";
import { applyCursorContextOutputPolish } from "./output-polish.ts";

const CURSOR_CONTEXT_TIMEOUT_MS = 900;
const MAX_CHARS_BEFORE_CARET = 240;
const MAX_CHARS_AFTER_CARET = 40;

const EMPTY_FIELD: CursorContext = {
  success: true,
  status: "ok",
  method: "unavailable_cursor_context",
  beforeTextBase64: "",
  afterTextBase64: "",
};

type Polished = { text: string; decisions: string[] };

/** Never fails: without a usable context the text is polished as if typed into an empty field. */
export async function polishTextForDictationInsertion(
  text: string,
  traceDetails: TraceDetail[],
): Promise<Polished> {
  const canReadContext = process.platform === "win32" || process.platform === "darwin";
  if (!canReadContext || !text) return { text, decisions: [] };

  const startedAtMs = Date.now();
  let context: CursorContext;
  try {
    context = await execNativeContextReaderJson(
      "cursor_context",
      { maxBeforeChars: MAX_CHARS_BEFORE_CARET, maxAfterChars: MAX_CHARS_AFTER_CARET },
      { timeoutMs: CURSOR_CONTEXT_TIMEOUT_MS },
    );
  } catch (error) {
    const stage = "output_paste_main_cursor_context_unavailable";
    appendTraceDetailTiming(traceDetails, stage, startedAtMs);
    return polishForEmptyField(text, traceDetails) ?? skipPolish(text, error);
  }
  appendTraceDetailTiming(traceDetails, "output_paste_main_cursor_context", startedAtMs);

  if (isChromeChatBox(context)) {
    const now = Date.now();
    const stage = "output_paste_main_cursor_context_ignored_chrome_chat_ui";
    appendTraceDetailTiming(traceDetails, stage, now, now);
    return polishForEmptyField(text, traceDetails) ?? { text, decisions: [] };
  }

  const polishStartedAtMs = Date.now();
  try {
    const polished = applyCursorContextOutputPolish(text, context);
    appendTraceDetailTiming(traceDetails, "output_paste_main_cursor_polish", polishStartedAtMs);
    return polished;
  } catch (error) {
    const stage = "output_paste_main_cursor_polish_skipped";
    appendTraceDetailTiming(traceDetails, stage, polishStartedAtMs);
    return polishForEmptyField(text, traceDetails) ?? skipPolish(text, error);
  }
}

function polishForEmptyField(text: string, traceDetails: TraceDetail[]): Polished | null {
  const startedAtMs = Date.now();
  const stage = "output_paste_main_unavailable_cursor_context_polish";
  try {
    const polished = applyCursorContextOutputPolish(text, EMPTY_FIELD);
    appendTraceDetailTiming(traceDetails, stage, startedAtMs);
    return {
      text: polished.text,
      decisions: ["unavailable_cursor_context", ...polished.decisions],
    };
  } catch {
    appendTraceDetailTiming(traceDetails, `${stage}_skipped`, startedAtMs);
    return null;
  }
}

function skipPolish(text: string, error: unknown): Polished {
  console.warn(`Skipping cursor-context insertion polish: ${errorMessage(error)}`);
  return { text, decisions: [] };
}

/** In the message box of a web chat, the text "around the caret" is the conversation's. */
function isChromeChatBox(context: CursorContext): boolean {
  const { frameworkId, controlType } = context.focusedElement ?? {};
  const element = [frameworkId, controlType].map((name) => trimmed(name).toLowerCase());
  if (element.join() !== "chrome,edit") return false;
  const before = decodeBase64Utf8(context.beforeTextBase64);
  const after = decodeBase64Utf8(context.afterTextBase64);
  return (
    /\bVoice message\b/i.test(after) &&
    (/\b\d{1,2}:\d{2} *(?:AM|PM)\b/i.test(before) || `${before}${after}`.includes("\ufffc"))
  );
}
