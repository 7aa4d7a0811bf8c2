import { errorMessage } from "../../shared/errors/error-message.ts";
import { trimmed } from "../../shared/trimmed.ts";

interface FocusLease {
  hwnd: string;
  /** The panel session for which the panel came to the front. */
  presentationId: number;
}

interface PanelFocusLeaseOptions {
  readForegroundWindow: () => Promise<{ hwnd?: string | null }>;
  activateWindow: (hwnd: string) => Promise<boolean>;
  isOwnedWindow: (hwnd: string) => boolean;
}

function normalizeHwnd(value: unknown): string {
  const text = trimmed(value);
  return /^\d+$/.test(text) && text !== "0" ? text : "";
}

/** Remembers whose keyboard was borrowed, and gives it back. */
export function createPanelFocusLeaseManager(options: PanelFocusLeaseOptions) {
  let lease: FocusLease | null = null;
  // A newer capture or a restore makes an older capture give up.
  let sequence = 0;

  const report = (event: string, details: object) =>
    console.info("[overlay-input-health]", JSON.stringify({ event, ...details }));

  return {
    async capture(presentationId: number): Promise<boolean> {
      sequence += 1;
      const own = sequence;
      lease = null;
      const fail = (reason: string, details: object = {}) => {
        report("panel-focus-lease-captured", {
          presentationId,
          success: false,
          reason,
          ...details,
        });
        return false;
      };
      let hwnd: string;
      try {
        const foreground = await options.readForegroundWindow();
        if (own !== sequence) return false;
        hwnd = normalizeHwnd(foreground?.hwnd);
      } catch (error) {
        if (own !== sequence) return false;
        return fail("foreground-read-failed", { error: errorMessage(error) });
      }
      if (!hwnd) return fail("missing-foreground-window");
      if (options.isOwnedWindow(hwnd)) return fail("owned-foreground-window");
      lease = { hwnd, presentationId };
      report("panel-focus-lease-captured", { presentationId, success: true });
      return true;
    },

    async restore(reason: string): Promise<boolean> {
      sequence += 1;
      const returned = lease;
      lease = null;
      if (!returned) return false;
      const success = await options.activateWindow(returned.hwnd).then(
        (result) => result === true,
        () => false,
      );
      const { presentationId } = returned;
      report("panel-focus-lease-restored", { presentationId, reason, success });
      return success;
    },
  };
}
