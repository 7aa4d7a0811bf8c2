import { appendTraceDetailTiming } from "../../shared/history/history-entry-payload.ts";
import type { TraceDetail } from "../../shared/history/trace-detail.ts";
import type { ActiveWindowInfo } from "../../shared/native/active-window-info.ts";
import type { GestureReleaseResult, GestureReleaseWait } from "../hotkeys/gesture-release-waits.ts";

const HOTKEY_RELEASE_TIMEOUT_MS = 5000;
const HOTKEY_RELEASE_SETTLE_MS = 40;

export type PasteReleaseHooks = {
  _getPressedGestureKeys?: () => string[];
  _waitForGestureKeysReleased?: GestureReleaseWait;
  _readActiveWindowInfo?: () => Promise<ActiveWindowInfo>;
  _onHotkeyReleaseWait?: (heldKeys: string[]) => void;
};

type PasteVerdict =
  | { safe: true }
  | {
      safe: false;
      reason: "hotkey_release_timeout" | "paste_target_changed";
      release: GestureReleaseResult;
    };

/**
 * Ctrl+V sent while the user still holds the hotkey would arrive as another shortcut. So the paste
 * waits for the release, and is given up when another window came to the front meanwhile.
 */
export async function guardWindowsPasteUntilHotkeyRelease(
  hooks: PasteReleaseHooks,
  traceDetails: TraceDetail[],
): Promise<PasteVerdict> {
  const waitForRelease = hooks._waitForGestureKeysReleased;
  const heldKeys = hooks._getPressedGestureKeys?.() ?? [];
  if (!waitForRelease || heldKeys.length === 0) return { safe: true };
  try {
    hooks._onHotkeyReleaseWait?.(heldKeys);
  } catch {
    // The status text is a courtesy; the paste goes on without it.
  }

  const hwndBefore = await readHandle(hooks, traceDetails, "before");
  const waitStartedAtMs = Date.now();
  const release = await waitForRelease({
    timeoutMs: HOTKEY_RELEASE_TIMEOUT_MS,
    settleMs: HOTKEY_RELEASE_SETTLE_MS,
  });
  appendTraceDetailTiming(traceDetails, "output_paste_main_wait_hotkey_release", waitStartedAtMs);
  if (!release.released) return { safe: false, reason: "hotkey_release_timeout", release };

  const hwndAfter = await readHandle(hooks, traceDetails, "after");
  if (hwndBefore && hwndAfter && hwndBefore !== hwndAfter) {
    return { safe: false, reason: "paste_target_changed", release };
  }
  return { safe: true };
}

async function readHandle(
  hooks: PasteReleaseHooks,
  traceDetails: TraceDetail[],
  moment: "before" | "after",
): Promise<string> {
  if (!hooks._readActiveWindowInfo) return "";
  const startedAtMs = Date.now();
  const info = await hooks._readActiveWindowInfo().catch(() => null);
  const stage = `output_paste_main_hotkey_release_target_${moment}`;
  appendTraceDetailTiming(traceDetails, stage, startedAtMs);
  return info?.hwnd?.trim() ?? "";
}
