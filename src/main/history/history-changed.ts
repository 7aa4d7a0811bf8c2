import type { ActivityKind } from "../../shared/history/history-records.ts";
import { createNotice } from "../../shared/notice.ts";

/** Something was saved, by whatever page or by the controller itself, or has grown too old to be kept. */
export const historyChanged = createNotice<ActivityKind>("History");

/** All requests are gone, and with them whatever was to become one. */
export const requestsCleared = createNotice("Requests cleared");
