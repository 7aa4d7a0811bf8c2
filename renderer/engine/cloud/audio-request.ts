import type { ExecutionSession } from "../../../src/shared/cloud/protocol.ts";
import type { ContextStatus } from "../../../src/shared/copilot/panel-messages.ts";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";

/** The application in front, and what could not be learned of it. */
export type RequestWindowInfo = Partial<ActiveWindowInfo> & { contextStatus?: ContextStatus };

/** One finished recording on its way to the service. Made once, and handed on whole. */
export interface CloudAudioRequest {
  /** The request's id, by which the service knows it too. */
  traceId: string;
  audioBlob: Blob | null;
  audioDurationMs?: number | null;
  /** Without one, the upload asks for a session of its own. */
  preparedExecutionSession?: ExecutionSession | null;
  /** "", "fallback" or "retry". */
  attemptKind?: string;
  /** Where the words will go. */
  windowInfo?: RequestWindowInfo | null;
  onStatusUpdate?: ((text: string) => void) | null;
  onTraceStage?: ((stage: TraceDetail) => void) | null;
  signal?: AbortSignal | null;
}
