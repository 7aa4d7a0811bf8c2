import { normalizePanelSessionId } from "../../shared/copilot/panel-vocabulary.ts";

type Fields = Record<string, unknown>;

export type PanelSessionChannel =
  "panel-llm-delta" | "panel-llm-result" | "panel-transcription-done";

interface PanelSessionMessage {
  sessionId: number;
  channel: PanelSessionChannel;
  payload: Fields;
}

/** Holds what a session is told until the page has a tab for it. */
export function createPanelSessionMessageQueue() {
  let messages: PanelSessionMessage[] = [];
  const isOf = (sessionId: unknown) => {
    const id = normalizePanelSessionId(sessionId);
    return (message: PanelSessionMessage) => message.sessionId === id;
  };
  return {
    enqueue(sessionId: unknown, channel: PanelSessionChannel, payload: Fields): boolean {
      const id = normalizePanelSessionId(sessionId);
      if (id === 0) return false;
      // Only the newest result counts, and it comes after everything that led to it.
      if (channel === "panel-llm-result") {
        const isOld = isOf(id);
        messages = messages.filter((message) => !(isOld(message) && message.channel === channel));
      }
      messages.push({ sessionId: id, channel, payload: { ...payload, sessionId: id } });
      return true;
    },
    take(sessionId: unknown): PanelSessionMessage[] {
      const isWanted = isOf(sessionId);
      const taken = messages.filter(isWanted);
      messages = messages.filter((message) => !isWanted(message));
      return taken;
    },
    count: (sessionId: unknown) => messages.filter(isOf(sessionId)).length,
    clear() {
      messages = [];
    },
  };
}

export function mergePanelSessionSnapshot(snapshot: Fields | null, payload: Fields): Fields | null {
  const id = normalizePanelSessionId(snapshot?.sessionId);
  if (id === 0 || id !== normalizePanelSessionId(payload?.sessionId)) return snapshot;
  return { ...snapshot, ...payload };
}
