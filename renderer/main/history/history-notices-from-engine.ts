import { subscribeEngineState } from "../../../src/shared/engine/engine-client.ts";
import {
  emitHistoryRequestsUpdated,
  emitMeetingHistoryUpdated,
} from "../../../src/shared/history/history-notices.ts";

/**
 * The engine's page saves requests and meetings, and its notices don't leave it. Its published state
 * tells as much: a request has got its id, or a meeting is no longer being processed.
 */
export function raiseHistoryNoticesFromEngineState(): () => void {
  // Undefined until the first state arrives: what was there before this page is no news.
  let lastRequestId: string | null | undefined;
  let isMeetingProcessing = false;
  return subscribeEngineState(({ reset, dictation, meeting }) => {
    if (reset) isMeetingProcessing = false;
    if (dictation) {
      const { lastRequestId: id } = dictation;
      const isNews = lastRequestId !== undefined && id !== null && id !== lastRequestId;
      lastRequestId = id ?? lastRequestId ?? null;
      if (isNews) emitHistoryRequestsUpdated();
    }
    if (meeting) {
      const hasEnded = isMeetingProcessing && !meeting.isMeetingProcessing;
      isMeetingProcessing = meeting.isMeetingProcessing;
      if (hasEnded) emitMeetingHistoryUpdated();
    }
  });
}
