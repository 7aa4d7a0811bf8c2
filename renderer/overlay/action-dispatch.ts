import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import type { OverlayAction } from "../../src/shared/overlay/overlay-action.ts";
import type { OverlayActionDescriptor } from "./action-descriptor.ts";
import type { OverlayViewState } from "./view-state.ts";

const RETRY_DELAY_MS = 100;

type DispatchedAction = OverlayAction & { actionId: string; mode: string; triggeredAtMs: number };

function createActionId(): string {
  if (typeof crypto.randomUUID === "function") return crypto.randomUUID();
  return `${Date.now()}-${Math.random().toString(16).slice(2)}`;
}

// The controller copies these lines into its log, so they name the action and nothing it carries.
const describe = (stage: string, details: object): [string, string] => [
  "[overlay-action]",
  JSON.stringify({ stage, ...details }),
];

async function send(
  action: DispatchedAction,
  attempt: "overlay" | "overlay_retry",
): Promise<boolean> {
  const { actionId, type } = action;
  try {
    const reply = await bridge().overlayAction(action);
    const isForwarded = reply?.success !== false;
    const stage = `${attempt}_${isForwarded ? "forwarded" : "failed"}`;
    console.info(...describe(stage, { actionId, type }));
    return isForwarded;
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    console.warn(...describe(`${attempt}_rejected`, { actionId, type, error: reason }));
    return false;
  }
}

/** Answers whether the controller took the action. `view` is the one on which it was used. */
export async function dispatchOverlayAction(
  view: OverlayViewState,
  type: OverlayAction["type"],
  extras: Partial<OverlayAction> = {},
  { allowWhenBusy = false } = {},
): Promise<boolean> {
  const { mode, processing, disabled } = view;
  if (!allowWhenBusy && (processing || disabled)) {
    console.info(...describe("overlay_blocked", { type, mode, processing, disabled }));
    return false;
  }
  const actionId = createActionId();
  const action = { actionId, type, mode, triggeredAtMs: Date.now(), ...extras };
  console.info(...describe("overlay_dispatched", { actionId, type, mode }));
  if (await send(action, "overlay")) return true;
  await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY_MS));
  // The same record again: the engine drops an action that it has already seen.
  return send(action, "overlay_retry");
}

/** Every control but the launcher of the idle mini bar. */
export function dispatchControl(
  descriptor: OverlayActionDescriptor,
  view: OverlayViewState,
): Promise<boolean> {
  const { type } = descriptor;
  const { toast } = view;
  switch (type) {
    case "switch_mode":
      return dispatchOverlayAction(view, type, { targetMode: descriptor.targetMode });
    case "toggle_improve":
      return dispatchOverlayAction(view, type, { source: "overlay-wand", event: "toggle-improve" });
    case "toast_click": {
      const { destination = null, action = null } = toast ?? {};
      return dispatchOverlayAction(view, type, { destination, action }, { allowWhenBusy: true });
    }
    case "toast_copy_details": {
      const diagnosticText = toast?.diagnosticText ?? "";
      return dispatchOverlayAction(view, type, { diagnosticText }, { allowWhenBusy: true });
    }
    case "toast_dismiss":
      return dispatchOverlayAction(view, type, {}, { allowWhenBusy: true });
    case "cancel":
      return dispatchOverlayAction(view, type, {}, { allowWhenBusy: true });
    default:
      return dispatchOverlayAction(view, type);
  }
}

/** Hover is reported often and matters only now: no id, no log line, no retry. */
export function reportHover(type: "toast_hover" | "idle_hover", hovered: boolean): void {
  const mode = type === "toast_hover" ? "toast" : "idle-line";
  bridge()
    .overlayAction({ type, mode, hovered, triggeredAtMs: Date.now() })
    .catch(() => {});
}
