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

type Polished = { text: string; decisions: string[] };

/** Never fails. Where the text around the caret is unknown, only a space goes behind the text. */
export async function polishTextForDictationInsertion(
  text: string,
  traceDetails: TraceDetail[],
): Promise<Polished> {
  if (!text) return { text, decisions: [] };
  const context = await readCursorContext(traceDetails);
  const polishStartedAtMs = Date.now();
  try {
    if (!context) return withSpaceBehind(text);
    const polished = applyCursorContextOutputPolish(text, context);
    appendTraceDetailTiming(traceDetails, "output_paste_main_cursor_polish", polishStartedAtMs);
    return polished;
  } catch {
    const stage = "output_paste_main_cursor_polish_skipped";
    appendTraceDetailTiming(traceDetails, stage, polishStartedAtMs);
    return withSpaceBehind(text);
  }
}

/** Otherwise the next text would stick to this one. */
function withSpaceBehind(text: string): Polished {
  const decisions = ["unavailable_cursor_context"];
  if (/\s$/.test(text)) return { text, decisions };
  return { text: `${text} `, decisions: [...decisions, "trailing_space"] };
}

async function readCursorContext(traceDetails: TraceDetail[]): Promise<CursorContext | null> {
  if (process.platform !== "win32" && process.platform !== "darwin") return null;
  const startedAtMs = Date.now();
  const note = (stage: string) =>
    appendTraceDetailTiming(traceDetails, `output_paste_main_cursor_context${stage}`, startedAtMs);
  try {
    const context = await execNativeContextReaderJson(
      "cursor_context",
      { maxBeforeChars: MAX_CHARS_BEFORE_CARET, maxAfterChars: MAX_CHARS_AFTER_CARET },
      { timeoutMs: CURSOR_CONTEXT_TIMEOUT_MS },
    );
    const isOfOthers = isChromeChatBox(context);
    note(isOfOthers ? "_ignored_chrome_chat_ui" : "");
    return isOfOthers ? null : context;
  } catch {
    note("_unavailable");
    return null;
  }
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
