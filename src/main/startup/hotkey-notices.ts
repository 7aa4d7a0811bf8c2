import type { OverlayToastRequest } from "../../shared/overlay/overlay-toast.ts";
import { showOverlayToast } from "../overlay/toasts/overlay-toasts.ts";

const tell = (message: string, more: OverlayToastRequest = {}) =>
  showOverlayToast({
    title: "Hotkeys don't work",
    message,
    variant: "error",
    durationMs: 10_000,
    ...more,
  });

export function tellOfDeadHotkeys(): void {
  if (process.platform !== "darwin") {
    tell("Tovrin keeps trying. Click the small bar to dictate meanwhile.");
    return;
  }
  // There a program sees keys only when somebody has allowed it.
  tell("See whether Tovrin has its permissions on this Mac.", {
    destination: { kind: "settings", section: "app" },
    action: { kind: "open_settings", label: "Settings" },
  });
}

/** Such a session shows no program the keys of another, and passes none on. */
export function tellOfWaylandSession(): void {
  if (process.env.XDG_SESSION_TYPE !== "wayland") return;
  tell("They need X11, not Wayland. Log in to Xfce, for example.");
}
