import type { OverlayAction } from "../../../src/shared/overlay/overlay-action.ts";
import { stopMeeting } from "../meetings/meeting-stop.ts";
import { retryFromToast } from "../retry/retry-from-toast.ts";
import { handleOverlayAction } from "./runtime-actions.ts";

const REPEATED_ACTION_WINDOW_MS = 5000;

/** Tells whether an action came in before, a short while ago. Actions without an id never did. */
export function createRepeatedActionFilter(): (action: Pick<OverlayAction, "actionId">) => boolean {
  const recentIds = new Set<string>();
  return ({ actionId }) => {
    if (!actionId) return false;
    if (recentIds.has(actionId)) return true;
    recentIds.add(actionId);
    setTimeout(() => recentIds.delete(actionId), REPEATED_ACTION_WINDOW_MS);
    return false;
  };
}

export async function handleEngineOverlayAction(action: OverlayAction): Promise<void> {
  const { type } = action;
  if (type === "toast_click") {
    const { kind, requestId = "", requestIds = [requestId] } = action.action ?? {};
    if (kind === "retry") await retryFromToast(requestIds);
    return;
  }
  if (action.mode === "meeting") {
    // A meeting is never thrown away: its cancel saves it too.
    if (type === "stop" || type === "cancel") void stopMeeting();
    return;
  }
  await handleOverlayAction(action);
}
