import type { BinaryAttachment } from "../history/history-entry-payload.ts";
import type { ActiveWindowInfo } from "../native/active-window-info.ts";
import type { SelectedTextCapture } from "../native/selected-text-capture.ts";
import type { DesktopSourceType } from "./desktop-sources.ts";

// What travels between the engine, the controller and the copilot panel about one conversation.

export type CopilotOutputType = "paste" | "display";
export type CopilotTransport = "request" | "realtime" | "batch";
export type CopilotChatOrigin = "hotkey" | "tab";

export type ContextSelection = { includeScreenshot: boolean };

export type PanelScreenshot = {
  sourceId: string;
  name: string;
  type: DesktopSourceType;
  appName: string;
  windowTitle: string;
  hwnd: string | null;
  appIconDataUrl: string;
  dataUrl: string;
};

/** Selected text that was accepted into a session. */
export type SelectedTextSeed = {
  text: string;
  status: "ok";
  method: string;
  sourceIdentity: string;
  windowInfo: ActiveWindowInfo;
  truncated: boolean;
  capturedAtMs: number;
};

export type CopilotAnswer = { outputType: CopilotOutputType; content: string };

export type CopilotTurn =
  | { role: "user"; text: string }
  | ({ role: "assistant"; errorMessage: string | null } & CopilotAnswer);

/** One conversation as the panel gets it. */
export type PanelInitPayload = {
  sessionId: number;
  origin: CopilotChatOrigin;
  transport: CopilotTransport;
  requestId: string;
  startedAt: string;
  transcript: string;
  transcriptRaw: string;
  transcriptCleaned: string;
  windowInfo: ActiveWindowInfo | null;
  selectedText: SelectedTextSeed | null;
  initialScreenshots: PanelScreenshot[];
  contextSelection: ContextSelection;
  initialAssistantTurn: CopilotAnswer | null;
  audio: BinaryAttachment | null;
  audioDurationMs: number | null;
  /** Show the panel without taking the keyboard. */
  deferPanelFocus: boolean;
  autoStartRecording: boolean;
  /** Its recording is running; the transcript follows. */
  recordingAlreadyStarted: boolean;
};

/** What a page gives to open a session; whatever is missing gets its default. */
export type PanelSessionRequest = Partial<
  Omit<PanelInitPayload, "sessionId" | "windowInfo" | "selectedText" | "contextSelection"> & {
    windowInfo: Partial<ActiveWindowInfo> | null;
    selectedText: SelectedTextCapture | SelectedTextSeed | null;
    contextSelection: ContextSelection | null;
    screenshotDataUrl: string | null;
  }
>;

/** Context that was captured after the session had been opened. */
export type PanelContextUpdate = Pick<
  PanelInitPayload,
  "sessionId" | "windowInfo" | "selectedText" | "initialScreenshots" | "contextSelection"
>;

export type PanelContextUpdateRequest = Partial<
  Pick<PanelContextUpdate, "initialScreenshots" | "contextSelection">
> & {
  sessionId: number;
  windowInfo?: Partial<ActiveWindowInfo> | null;
  selectedText?: SelectedTextCapture | SelectedTextSeed | null;
};

/** A recording for the panel has its transcript. */
export type PanelTranscriptionDone = PanelSessionRequest & {
  sessionId?: number;
  /** "copilot-panel" when the panel's own button started it. */
  source?: string;
  /** Why there is no transcript. */
  errorMessage?: string;
};

export type PanelFocusRequest = { sessionId?: number };

export type PanelLlmDelta = {
  sessionId: number;
  text: string;
  transport: CopilotTransport;
  streamState: "streaming";
};

export type PanelLlmResult = {
  sessionId: number;
  success: boolean;
  outputType: CopilotOutputType;
  content: string;
  errorMessage: string | null;
  llmOutput: string;
  llmDiagnostics?: LlmDiagnostics | null;
  transport: CopilotTransport;
  streamState: "idle";
};

/** What a request to the language model looked like, kept with its result or its failure. */
export type LlmDiagnostics = {
  provider: string;
  model: string;
  imageAttached: boolean;
  requestPayloadJson: string | null;
  responsePayloadJson: string | null;
  httpStatus: number | null;
  errorMessage: string;
};

/** What a conversation began with, for the history. */
export type CopilotHistorySeed = {
  startedAt: string;
  transcriptRaw: string;
  transcriptCleaned: string;
  windowInfo: ActiveWindowInfo | null;
  screenshotDataUrl: string | null;
  audio: BinaryAttachment | null;
  audioDurationMs: number | null;
};

/** A typed question. */
export type CopilotChatSubmitRequest = {
  sessionId: number;
  editedTranscript: string;
  screenshotDataUrl: string | null;
  screenshots: PanelScreenshot[];
  windowInfo: ActiveWindowInfo | null;
  selectedText: { text: string; available: boolean; truncated: boolean };
  conversationHistory: CopilotTurn[];
  historyContext: CopilotHistorySeed | null;
};

export type CopilotTypeResultRequest = {
  text: string;
  hwndCandidates?: string[];
  hwnd?: string | null;
};

/** A spoken question whose answer may stream into the panel. */
export type CopilotBatchPanelStreamRequest = {
  operationId: string;
  executionId: string;
  executionSessionToken: string;
  audioBuffer: ArrayBuffer | Uint8Array<ArrayBuffer>;
  audioMimeType: string;
  audioDurationMs: number | null;
  requestId: string;
  startedAt: string;
  windowInfo: (Partial<ActiveWindowInfo> & { contextStatus?: ContextStatus }) | null;
  initialScreenshots: PanelScreenshot[];
  selectedText: SelectedTextCapture | null;
  contextSelection: ContextSelection;
};

export type ContextPart = "app" | "selectedText" | "screenshot";
/** Which parts of the context could not be had in time. */
export type ContextStatus = { missing: ContextPart[] };

export type CopilotBatchPanelStreamResult =
  | {
      success: true;
      dispatchedAtMs: number;
      timing?: unknown;
      contextStatus?: unknown;
      transcript: string;
      outputType: CopilotOutputType;
      content: string;
      llmOutput: string;
      model: string;
    }
  | {
      success: false;
      error: string;
      code?: string;
      retryAt?: string | null;
      status?: number;
      /** What was understood of the question before the failure. */
      transcript?: string;
    };
