import type { OverlayAction, OverlayActionResult } from "../../shared/overlay/overlay-action.ts";
import type { SettingsSectionId } from "../../shared/settings/app-config.ts";
import { reportEarlyStart } from "../hotkeys/hotkey-event-bridge.ts";
import { overlayState } from "../overlay/overlay-state.ts";
import { setOverlayIdleHoverState } from "../overlay/pointer/overlay-idle-hover.ts";
import { noteEndByClick } from "../overlay/pointer/pointer-state.ts";
import { MAX_DIAGNOSTIC_TEXT_LENGTH } from "../overlay/toasts/overlay-toast-payload.ts";
import { dismissOverlayToast, setOverlayToastHover } from "../overlay/toasts/overlay-toasts.ts";
import { isPageReady } from "../surfaces/page-presence.ts";
import { getLiveWindow, sendToSurface } from "../surfaces/window-state.ts";
import { takeClipboardTurn } from "../text-delivery/clipboard-turns.ts";
import { writeClipboardText } from "../text-delivery/write-clipboard-text.ts";
import { navigateMainWindowToSettings } from "../windows/main-window.ts";

type Outcome = Omit<OverlayActionResult, "actionId">;

const SUCCESS: Outcome = { success: true };

function logOverlayAction(stage: string, action: OverlayAction, details: object = {}): void {
  const isHover = action.type === "toast_hover" || action.type === "idle_hover";
  if (isHover && !action.actionId) return;
  const { actionId = "", type, mode = "", source = "", hotkey = "", event = "" } = action;
  const line = { stage, actionId, type, mode, source, hotkey, event, ...details };
  console.info("[overlay-action]", JSON.stringify(line));
}

function forwardToEngine(action: OverlayAction): boolean {
  const forwarded = sendToSurface("engine", "overlay-action", action);
  logOverlayAction("main_forwarded", action, { forwarded });
  return forwarded;
}

function openToast(action: OverlayAction): Outcome {
  dismissOverlayToast();
  if (action.destination?.kind === "settings") {
    const section = (action.destination.section ?? "") as SettingsSectionId | "";
    return { success: navigateMainWindowToSettings(section, "toast") };
  }
  if (action.action?.kind && getLiveWindow("engine")) return { success: forwardToEngine(action) };
  return { success: false, error: "No toast action is available." };
}

async function copyToastDetails(action: OverlayAction): Promise<Outcome> {
  const details = (action.diagnosticText ?? "").trim().slice(0, MAX_DIAGNOSTIC_TEXT_LENGTH);
  if (!details) return { success: false, error: "No diagnostic details are available." };
  const { active } = overlayState.toasts;
  await takeClipboardTurn(() => writeClipboardText(details));
  // A text may have been on its way, and another toast have come meanwhile.
  if (overlayState.toasts.active === active) dismissOverlayToast();
  return SUCCESS;
}

function controlEngine(action: OverlayAction): Outcome {
  // A page that is still loading would take the message and lose it.
  const isEarlyStart = action.type === "start_transcription" && !isPageReady("engine");
  if (isEarlyStart) reportEarlyStart();
  if (isEarlyStart || !getLiveWindow("engine")) {
    logOverlayAction("main_forward_failed", action, { reason: "engine-unavailable" });
    return { success: false, error: "The voice engine is unavailable." };
  }
  if (forwardToEngine(action)) return SUCCESS;
  return { success: false, error: "Could not forward overlay action." };
}

function route(action: OverlayAction): Outcome | Promise<Outcome> {
  switch (action.type) {
    case "toast_dismiss":
      dismissOverlayToast();
      return SUCCESS;
    case "toast_click":
      return openToast(action);
    case "toast_copy_details":
      return copyToastDetails(action);
    case "toast_hover":
      setOverlayToastHover(action.hovered === true);
      return SUCCESS;
    case "idle_hover":
      setOverlayIdleHoverState(action.hovered === true);
      return SUCCESS;
    case "stop":
    case "cancel":
      noteEndByClick();
      return controlEngine(action);
    default:
      return controlEngine(action);
  }
}

export async function dispatchOverlayAction(action: OverlayAction): Promise<OverlayActionResult> {
  logOverlayAction("main_received", action);
  return { ...(await route(action)), actionId: action.actionId ?? "" };
}
