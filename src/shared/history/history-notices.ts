import { errorMessage } from "../errors/error-message.ts";

type Listener = () => void;

function createNotice() {
  const listeners = new Set<Listener>();
  return {
    subscribe(listener: Listener): () => void {
      if (typeof listener !== "function") return () => {};
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    emit(): void {
      for (const listener of [...listeners]) {
        try {
          listener();
        } catch (error) {
          const reason = errorMessage(error);
          console.error("History notifier listener failed:", reason);
        }
      }
    },
  };
}

// A notice reaches only listeners of the page that raised it.
const requests = createNotice();
const meetings = createNotice();

export const subscribeHistoryRequestsUpdated = requests.subscribe;
export const emitHistoryRequestsUpdated = requests.emit;
export const subscribeMeetingHistoryUpdated = meetings.subscribe;
export const emitMeetingHistoryUpdated = meetings.emit;
