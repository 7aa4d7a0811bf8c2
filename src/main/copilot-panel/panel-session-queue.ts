import type {
  PanelLlmDelta,
  PanelLlmResult,
  PanelTranscriptionDone,
} from "../../shared/copilot/panel-messages.ts";

export interface PanelSessionPayloads {
  "panel-llm-delta": PanelLlmDelta;
  "panel-llm-result": PanelLlmResult;
  "panel-transcription-done": PanelTranscriptionDone;
}
export type PanelSessionChannel = keyof PanelSessionPayloads;

export interface PanelSessionMessage<Channel extends PanelSessionChannel = PanelSessionChannel> {
  channel: Channel;
  payload: PanelSessionPayloads[Channel];
}

/** Holds what a session is told until the page has a tab for it. */
export function createPanelSessionMessageQueue() {
  const waiting = new Map<number, PanelSessionMessage[]>();
  return {
    enqueue(sessionId: number, message: PanelSessionMessage): void {
      const earlier = waiting.get(sessionId) ?? [];
      // Only the newest result counts, and it comes after everything that led to it.
      const isOvertaken = ({ channel }: PanelSessionMessage) =>
        channel === "panel-llm-result" && channel === message.channel;
      const kept = earlier.filter((other) => !isOvertaken(other));
      waiting.set(sessionId, [...kept, message]);
    },
    take(sessionId: number): PanelSessionMessage[] {
      const taken = waiting.get(sessionId) ?? [];
      waiting.delete(sessionId);
      return taken;
    },
    count: (sessionId: number) => waiting.get(sessionId)?.length ?? 0,
    clear: () => waiting.clear(),
  };
}
