import { appendTraceDetailTiming } from "../../shared/history/history-entry-payload.ts";
import type { TraceDetail } from "../../shared/history/trace-detail.ts";
import type {
  PasteTextOptions,
  PasteTextResult,
  TextWriterReply,
} from "../../shared/native/text-delivery.ts";
import { trimmed } from "../../shared/trimmed.ts";
import { execNativeTextWriterJson } from "../native/native-text-writer.ts";
import { polishTextForDictationInsertion } from "./dictation-insertion-polish.ts";
import { canPressPaste, pressPaste } from "./paste-keystroke.ts";
import {
  guardWindowsPasteUntilHotkeyRelease,
  type PasteReleaseHooks,
} from "./paste-release-guard.ts";
import { withoutControlCharacters } from "./without-control-characters.ts";
import { writeClipboardText } from "./write-clipboard-text.ts";

export const NATIVE_PASTE_TIMEOUT_MS = 2500;

const UNSAFE_PASTE_ERRORS = {
  hotkey_release_timeout:
    "Paste was skipped because the hotkey keys were not released within five seconds.",
  paste_target_changed:
    "Paste was skipped because the active window changed while the hotkey was being released.",
};

/**
 * Puts the text on the clipboard, where it stays, and has the application in front paste it. A
 * paste that can't be made safe or isn't confirmed is a success that leaves the text there.
 */
export async function pasteText(
  text: unknown,
  options: PasteTextOptions & PasteReleaseHooks = {},
): Promise<PasteTextResult> {
  const traceDetails: TraceDetail[] = [];
  const input = withoutControlCharacters(String(text ?? ""));
  const polished =
    options.polish === true
      ? await polishTextForDictationInsertion(input, traceDetails)
      : { text: input, decisions: [] };

  const writeStartedAtMs = Date.now();
  await writeClipboardText(polished.text);
  appendTraceDetailTiming(traceDetails, "output_paste_main_clipboard_write", writeStartedAtMs);

  const delivery = {
    traceDetails,
    insertedText: polished.text,
    polishDecisions: polished.decisions,
  };
  if (process.platform !== "darwin") {
    const fallback = await waitForHotkeyRelease(options, traceDetails);
    if (fallback) return { success: true, ...delivery, ...fallback };
  }
  if (process.platform === "win32") {
    return { success: true, ...delivery, ...(await pasteOnWindows(traceDetails)) };
  }
  if (process.platform === "darwin") {
    const startedAtMs = Date.now();
    await execNativeTextWriterJson("paste", {}, { timeoutMs: NATIVE_PASTE_TIMEOUT_MS });
    appendTraceDetailTiming(traceDetails, "output_paste_main_simulate_keystroke", startedAtMs);
    return { success: true, ...delivery };
  }

  const probeStartedAtMs = Date.now();
  const canPress = canPressPaste();
  appendTraceDetailTiming(traceDetails, "output_paste_main_xdotool_check", probeStartedAtMs);
  if (!canPress) {
    throw Object.assign(
      new Error("Paste simulation not available. Text is in clipboard."),
      delivery,
    );
  }
  const pasteStartedAtMs = Date.now();
  await pressPaste();
  appendTraceDetailTiming(traceDetails, "output_paste_main_simulate_keystroke", pasteStartedAtMs);
  return { success: true, ...delivery };
}

type ClipboardFallback = Pick<PasteTextResult, "channel" | "deliveryError" | "helperResult">;

/** What to answer when the paste has to be given up. */
async function waitForHotkeyRelease(
  hooks: PasteReleaseHooks,
  traceDetails: TraceDetail[],
): Promise<ClipboardFallback | null> {
  const verdict = await guardWindowsPasteUntilHotkeyRelease(hooks, traceDetails);
  if (verdict.safe) return null;
  console.warn("[paste] Falling back to clipboard without injecting Ctrl+V", {
    reason: verdict.reason,
    initialKeys: verdict.release.initialKeys,
    remainingKeys: verdict.release.remainingKeys,
  });
  return { channel: "clipboard-fallback", deliveryError: UNSAFE_PASTE_ERRORS[verdict.reason] };
}

async function pasteOnWindows(traceDetails: TraceDetail[]): Promise<ClipboardFallback> {
  const startedAtMs = Date.now();
  const reply = await execNativeTextWriterJson("paste", {}, { timeoutMs: NATIVE_PASTE_TIMEOUT_MS });
  recordPasteCall(reply, startedAtMs, Date.now(), traceDetails);
  if (reply.sent === true) return {};

  console.warn("[paste] Native text-writer did not confirm Ctrl+V; keeping clipboard fallback.", {
    error: reply.error,
    errorCode: reply.errorCode,
  });
  return {
    channel: "clipboard-fallback",
    deliveryError:
      trimmed(reply.error) || "Paste injection was not confirmed. Text is in the clipboard.",
    helperResult: reply,
  };
}

/** Splits the call into overhead, waiting and sending, which always add up to the whole call. */
function recordPasteCall(
  reply: TextWriterReply,
  startedAtMs: number,
  completedAtMs: number,
  traceDetails: TraceDetail[],
): void {
  const totalMs = Math.max(0, completedAtMs - startedAtMs);
  const waitedMs = Math.min(totalMs, readMilliseconds(reply.waitedMs));
  const sendMs = Math.min(totalMs - waitedMs, readMilliseconds(reply.sendMs));
  const method = trimmed(reply.method).toLowerCase() === "sendinput" ? "sendinput" : "unknown";
  const stages: [name: string, durationMs: number][] = [
    ["output_paste_main_native_text_writer", totalMs - waitedMs - sendMs],
    ["output_paste_main_wait_modifiers", waitedMs],
    [`output_paste_main_send_ctrl_v_${method}`, sendMs],
  ];
  let stageStartedAtMs = startedAtMs;
  for (const [name, durationMs] of stages) {
    if (durationMs === 0) continue;
    const stageCompletedAtMs = stageStartedAtMs + durationMs;
    appendTraceDetailTiming(traceDetails, name, stageStartedAtMs, stageCompletedAtMs);
    stageStartedAtMs = stageCompletedAtMs;
  }
  if (totalMs === 0 && reply.sent === true) {
    const stage = "output_paste_main_simulate_keystroke";
    appendTraceDetailTiming(traceDetails, stage, startedAtMs, completedAtMs);
  }
}

function readMilliseconds(value: unknown): number {
  const milliseconds = Number(value);
  return Number.isFinite(milliseconds) ? Math.max(0, Math.round(milliseconds)) : 0;
}
