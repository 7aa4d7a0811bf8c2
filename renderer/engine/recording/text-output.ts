import type { CopilotTransport } from "../../../src/shared/copilot/panel-messages.ts";
import type { VoiceOutputType } from "../../../src/shared/engine/session-model.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import type { BinaryAttachment } from "../../../src/shared/history/history-entry-payload.ts";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import { bridge, type PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import type { SelectedTextCapture } from "../../../src/shared/native/selected-text-capture.ts";
import type { PasteTextResult, TypeTextResult } from "../../../src/shared/native/text-delivery.ts";
import type { AppConfig } from "../../../src/shared/settings/app-config.ts";
import type { ScreenshotSeed } from "../copilot/active-window-source.ts";
import { buildPanelInitialScreenshots } from "../copilot/panel-screenshots.ts";
import { appendTraceDetails, recordVoiceSessionTiming } from "../session/diagnostics.ts";

type DeliveryApi = Partial<
  Pick<PageBridge, "cancelTextDelivery" | "pasteText" | "typeText" | "writeClipboard">
>;

export interface OutputDeliveryResult {
  channel: "paste" | "clipboard-fallback" | "clipboard" | "disabled";
  /** What went out; the controller may have polished it. */
  insertedText: string;
  /** Why a text that was to be pasted stayed on the clipboard. */
  deliveryError?: string;
  traceDetails: TraceDetail[];
  polishDecisions: unknown[];
}

interface TextOutput {
  /** A voice task, or the mode of a stored request. */
  mode: string;
  text: unknown;
  /** The window that was in front when it was spoken. */
  target?: string;
  /** Its entry in the history. */
  requestId?: string;
  /** Aborted once nobody wants it any more. */
  signal?: AbortSignal | null;
  stageTimings?: TraceDetail[] | null;
  api?: DeliveryApi;
}

const asText = (value: unknown): string => String(value ?? "");

type Insertion = () => Promise<PasteTextResult | TypeTextResult>;

function chooseInsertion(
  { api = bridge(), mode, requestId = "", target }: TextOutput,
  text: string,
): Insertion {
  const { pasteText, typeText } = api;
  const options = { targetHwnd: target || null, requestId };
  if (mode === "copilot" && typeText) return () => typeText(text, options);
  if (!pasteText) throw new Error("Paste output API is not available.");
  const polish = mode === "transcription" || mode === "dictation";
  return () => pasteText(text, { ...options, polish });
}

/** A failed paste must not lose the text: it stays on the clipboard. */
async function leaveOnClipboard(
  text: string,
  failure: unknown,
  api: DeliveryApi,
): Promise<PasteTextResult> {
  if (!api.writeClipboard) throw failure;
  await api.writeClipboard(text);
  const { traceDetails } = Object(failure) as { traceDetails?: unknown };
  return {
    success: true,
    channel: "clipboard-fallback",
    insertedText: text,
    traceDetails: Array.isArray(traceDetails) ? traceDetails : [],
    deliveryError: errorMessage(failure),
    polishDecisions: [],
  };
}

async function deliverPasteOutputForMode(
  output: TextOutput,
): Promise<PasteTextResult | TypeTextResult> {
  const { api = bridge(), requestId = "", signal, stageTimings } = output;
  if (!api) throw new Error("Output API is not available.");
  const text = asText(output.text);
  const insert = chooseInsertion(output, text);
  const cancel = () => api.cancelTextDelivery?.(requestId);
  signal?.addEventListener("abort", cancel);
  const answer = await insert()
    .catch((failure: unknown) => {
      // Taken back before it was pasted.
      signal?.throwIfAborted();
      return leaveOnClipboard(text, failure, api);
    })
    .finally(() => signal?.removeEventListener("abort", cancel));
  appendTraceDetails(stageTimings, answer.traceDetails);
  return answer;
}

async function pasteOutput(output: TextOutput): Promise<OutputDeliveryResult> {
  const answer: Partial<PasteTextResult> = await deliverPasteOutputForMode(output);
  return {
    channel: answer.channel === "clipboard-fallback" ? "clipboard-fallback" : "paste",
    insertedText: answer.insertedText ?? asText(output.text),
    deliveryError: answer.deliveryError ?? "",
    traceDetails: answer.traceDetails ?? [],
    polishDecisions: answer.polishDecisions ?? [],
  };
}

/** Brings one finished text to the user the way the settings say. */
export async function deliverConfiguredTextOutput({
  config,
  ...output
}: TextOutput & { config: AppConfig | null }): Promise<OutputDeliveryResult> {
  output.signal?.throwIfAborted();
  if (config?.output?.paste !== false) return pasteOutput(output);
  const nothingElse = { traceDetails: [], polishDecisions: [] };
  if (config.output.clipboard === false) {
    return { channel: "disabled", insertedText: "", ...nothingElse };
  }
  const { api = bridge(), stageTimings } = output;
  if (!api.writeClipboard) throw new Error("Clipboard is not available.");
  const startedAtMs = Date.now();
  await api.writeClipboard(output.text as string);
  recordVoiceSessionTiming(stageTimings, "output_clipboard_write", startedAtMs);
  return { channel: "clipboard", insertedText: asText(output.text), ...nothingElse };
}

/** Where one copilot answer goes. */
export interface CopilotOutputDeliveryPlan {
  shouldOpenPanelFromInstantDisplay: boolean;
  shouldOpenCopilotPanel: boolean;
  shouldSkipPaste: boolean;
}

export function resolveCopilotOutputDeliveryPlan({
  mode,
  shouldOpenChatFromCopilot = false,
  streamCopilotDisplayToPanel = false,
  finalText = "",
  copilotOutputType = "paste",
  triggerSource = "",
}: {
  mode: string;
  /** The recording was stopped to continue in the chat. */
  shouldOpenChatFromCopilot?: boolean;
  /** The panel received the answer while it arrived. */
  streamCopilotDisplayToPanel?: boolean;
  finalText?: string;
  copilotOutputType?: string;
  triggerSource?: string;
}): CopilotOutputDeliveryPlan {
  const isDisplay = copilotOutputType === "display";
  const isShownAlready = streamCopilotDisplayToPanel && isDisplay;
  const shouldOpenPanelFromInstantDisplay =
    mode === "copilot" &&
    !shouldOpenChatFromCopilot &&
    !isShownAlready &&
    isDisplay &&
    finalText !== "";
  const shouldOpenCopilotPanel = shouldOpenChatFromCopilot || shouldOpenPanelFromInstantDisplay;
  return {
    shouldOpenPanelFromInstantDisplay,
    shouldOpenCopilotPanel,
    shouldSkipPaste:
      shouldOpenCopilotPanel ||
      mode === "copilotChat" ||
      triggerSource === "copilot-panel" ||
      isShownAlready,
  };
}

interface CopilotResultPanel {
  transport: CopilotTransport;
  requestId: string;
  startedAt: string;
  rawText?: string;
  cleanedText?: string;
  llmInputText?: string;
  finalText?: string;
  copilotOutputType?: string;
  windowInfo?: Partial<ActiveWindowInfo> | null;
  screenshotSeed?: Partial<ScreenshotSeed> | null;
  screenshotDataUrl?: string | null;
  selectedTextCapture?: SelectedTextCapture | null;
  contextSelection?: { includeScreenshot: boolean } | null;
  audio?: BinaryAttachment | null;
  deferPanelFocus?: boolean;
  api?: Pick<PageBridge, "copilotChatOpenPanel">;
}

/** Answers the panel's session id, or nothing when the account has no copilot. */
export function openCopilotResultPanel({
  transport,
  requestId,
  startedAt,
  rawText = "",
  cleanedText = "",
  llmInputText = "",
  finalText = "",
  copilotOutputType = "display",
  windowInfo = null,
  screenshotSeed = null,
  screenshotDataUrl,
  selectedTextCapture = null,
  contextSelection = null,
  audio = null,
  deferPanelFocus = false,
  api = bridge(),
}: CopilotResultPanel): ReturnType<PageBridge["copilotChatOpenPanel"]> {
  const transcript = llmInputText || cleanedText || rawText;
  const outputType: VoiceOutputType = copilotOutputType === "paste" ? "paste" : "display";
  return api.copilotChatOpenPanel({
    origin: "hotkey",
    transport,
    requestId,
    startedAt,
    transcript,
    transcriptRaw: rawText,
    transcriptCleaned: transcript,
    windowInfo,
    initialScreenshots: buildPanelInitialScreenshots({
      screenshotSeed,
      screenshotDataUrl,
      windowInfo,
    }),
    screenshotDataUrl: screenshotDataUrl ?? null,
    selectedText: selectedTextCapture,
    contextSelection,
    initialAssistantTurn: { outputType, content: finalText },
    audio,
    deferPanelFocus,
  });
}
