import { setTimeout as delay } from "node:timers/promises";
import { clipboard } from "electron";
import { appendTraceDetailTiming } from "../../shared/history/history-entry-payload.ts";
import type { TraceDetail } from "../../shared/history/trace-detail.ts";
import type { TextWriterReply, TypeTextResult } from "../../shared/native/text-delivery.ts";
import { trimmed } from "../../shared/trimmed.ts";
import { execNativeTextWriterJson } from "../native/native-text-writer.ts";
import { NATIVE_PASTE_TIMEOUT_MS, pasteText } from "./paste-text.ts";
import { withoutControlCharacters } from "./without-control-characters.ts";
import { writeClipboardText } from "./write-clipboard-text.ts";

const PASTE_INSERT_TIMEOUT_MS = 2200;
const CLIPBOARD_SETTLE_MS = 80;

/** Inserts the text at the caret, on Windows only into the expected window when one is named. */
export async function typeText(
  text: unknown,
  options: { expectedHwnd?: string } = {},
): Promise<TypeTextResult> {
  if (process.platform !== "win32" && process.platform !== "darwin") {
    return pasteText(text, { polish: false });
  }
  const insertedText = withoutControlCharacters(String(text ?? ""));
  const traceDetails: TraceDetail[] = [];
  const writeStartedAtMs = Date.now();
  await writeClipboardText(insertedText);
  appendTraceDetailTiming(traceDetails, "output_type_main_clipboard_write", writeStartedAtMs);

  if (process.platform === "darwin") {
    const reply = await paste(traceDetails, "output_type_main_native_paste");
    if (reply.sent !== true) throw undeliveredError(reply, traceDetails);
    return { success: true, traceDetails, helperResult: reply, insertedText };
  }

  await delay(CLIPBOARD_SETTLE_MS);
  const clipboardReadbackMatches = (await clipboard.readText()) === insertedText;
  const insertStartedAtMs = Date.now();
  const inserted = await execNativeTextWriterJson(
    "paste_insert",
    { expectedHwnd: trimmed(options.expectedHwnd) },
    { timeoutMs: PASTE_INSERT_TIMEOUT_MS },
  );
  appendTraceDetailTiming(traceDetails, "output_type_main_paste_insert", insertStartedAtMs);
  const confirmed = (helperResult: TextWriterReply): TypeTextResult => ({
    success: true,
    traceDetails,
    helperResult,
    clipboardReadbackMatches,
    insertedText,
  });
  if (inserted.sent === true) return confirmed(inserted);
  if (isSelectionCollapseFailure(inserted)) {
    const stage = "output_type_main_paste_after_selection_context_unavailable";
    const pasted = await paste(traceDetails, stage);
    if (pasted.sent === true) return confirmed(pasted);
  }
  throw undeliveredError(inserted, traceDetails);
}

async function paste(traceDetails: TraceDetail[], stage: string): Promise<TextWriterReply> {
  const startedAtMs = Date.now();
  const reply = await execNativeTextWriterJson("paste", {}, { timeoutMs: NATIVE_PASTE_TIMEOUT_MS });
  appendTraceDetailTiming(traceDetails, stage, startedAtMs);
  return reply;
}

/** Windows sometimes reports a failed caret insertion with the code for success. */
function isSelectionCollapseFailure(reply: TextWriterReply): boolean {
  const errorCode = trimmed(reply.errorCode).toLowerCase();
  return (
    (errorCode === "uia_selection_collapse_failed" || errorCode === "uia_selection_unavailable") &&
    trimmed(reply.collapseStatus).toLowerCase() === "error" &&
    reply.hasSelection !== true &&
    /0x00000000|operation completed successfully/i.test(trimmed(reply.error))
  );
}

function undeliveredError(reply: TextWriterReply, traceDetails: TraceDetail[]): Error {
  const message = trimmed(reply.error) || "Failed to type Copilot Chat result into the target app.";
  return Object.assign(new Error(message), { helperResult: reply, traceDetails });
}
