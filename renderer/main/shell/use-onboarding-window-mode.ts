import { useEffect } from "react";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { useRuntimeStateField } from "../state/runtime-state.ts";
import { useSignedInOnboardingStore } from "../state/signed-in-onboarding-store.ts";

const setMode = (isOn: boolean) =>
  void bridge()
    .setMainWindowOnboardingMode(isOn)
    // The walkthrough works in a window of any size.
    .catch(() => {});

/** The walkthrough fills the screen if the user wants it so. Sent once: each time takes the focus. */
export function useOnboardingWindowMode(): void {
  const isOpen = useSignedInOnboardingStore((store) => store.isOpen);
  const config = useRuntimeStateField("config");
  const isFullscreen = isOpen && config?.app.window.onboardingFullscreenEnabled === true;

  useEffect(() => {
    if (!isFullscreen) return;
    setMode(true);
    return () => setMode(false);
  }, [isFullscreen]);
}
