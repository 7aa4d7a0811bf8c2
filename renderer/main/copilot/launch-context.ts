import { findLeftWindow } from "../../../src/shared/copilot/asked-window.ts";
import type { PanelContextUpdateRequest } from "../../../src/shared/copilot/panel-messages.ts";
import { isUsableWindowInfo } from "../../../src/shared/copilot/window-identity.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";

type CopilotLaunchContext = Required<
  Pick<PanelContextUpdateRequest, "windowInfo" | "selectedText">
>;

/**
 * The window that somebody left to ask a question from our own, and the words selected there. It comes
 * to the front for a moment, so ask before there is anything to type into.
 */
export async function buildCopilotLaunchContext(): Promise<CopilotLaunchContext> {
  const api = bridge();
  const left = await api
    .getActiveWindowInfo()
    .then(findLeftWindow)
    .catch(() => null);
  if (!left || !isUsableWindowInfo(left)) return { windowInfo: null, selectedText: null };
  const target = left.hwnd ? { targetHwnd: left.hwnd } : {};
  const capture = await api
    .captureSelectedText({ allowClipboardFallback: true, ...target })
    .catch(() => null);
  return { windowInfo: left, selectedText: capture?.available ? capture : null };
}
