import { createNotice } from "../notice.ts";

// A notice reaches only listeners of the page that raised it.
const requests = createNotice("History notifier");
const meetings = createNotice("History notifier");

export const subscribeHistoryRequestsUpdated = requests.subscribe;
export const emitHistoryRequestsUpdated = requests.emit;
export const subscribeMeetingHistoryUpdated = meetings.subscribe;
export const emitMeetingHistoryUpdated = meetings.emit;
