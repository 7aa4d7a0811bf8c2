import { showOverlayToast } from "../overlay/toasts/overlay-toasts.ts";

const tell = (message: string) =>
  showOverlayToast({
    title: "Hotkeys don't work",
    message,
    variant: "error",
    durationMs: 10_000,
  });

export function tellOfDeadHotkeys(): void {
  tell("Tovrin keeps trying. Click the small bar to dictate meanwhile.");
}

/** Such a session shows no program the keys of another, and passes none on. */
export function tellOfWaylandSession(): void {
  if (process.env.XDG_SESSION_TYPE !== "wayland") return;
  tell("They need X11, not Wayland. Log in to Xfce, for example.");
}
