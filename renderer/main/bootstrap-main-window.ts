import { create } from "zustand";
import { formatUserFacingErrorText } from "../../src/shared/errors/user-facing-error.ts";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import type { OverlayAction } from "../../src/shared/overlay/overlay-action.ts";
import {
  acceptAuthState,
  acceptChangedConfig,
  acceptStoredConfig,
} from "./account/accept-controller-state.ts";
import { useAccountStatusStore } from "./account/account-status-store.ts";
import { walkthrough } from "./onboarding/walkthrough-store.ts";
import { followLocalModels } from "./settings/local-models/follow-local-models.ts";
import { settingsDraftController } from "./settings/settings-draft-controller.ts";
import { mainViewStore } from "./state/main-view-store.ts";
import { updateRuntimeField } from "./state/runtime-state.ts";
import { useSignedInOnboardingStore } from "./state/signed-in-onboarding-store.ts";
import { followVoiceCapability } from "./state/voice-capability-store.ts";
import { reportDictationErrorToEngine } from "./state/voice-commands.ts";

/** False until it is known whether anybody is signed in; it never turns back. */
export const useBootstrapStore = create(() => ({ hasBootstrapped: false }));

function openSettingsFromToast({ type, destination }: OverlayAction): void {
  if (type !== "toast_click" || destination?.kind !== "settings") return;
  // It covers every tab. The Dictation tab offers to go on with it.
  if (useSignedInOnboardingStore.getState().isOpen) walkthrough.exit();
  const { setActiveTab, requestSettingsNavigation } = mainViewStore.getState();
  setActiveTab("settings");
  requestSettingsNavigation(destination.section, "external");
}

function keepUnsavedSettings(event: BeforeUnloadEvent): void {
  if (settingsDraftController.getDirtySections().length > 0) event.preventDefault();
}

/** Follows the controller for the page's whole life, and reads once what it said before. */
export async function bootstrapMainWindow(): Promise<void> {
  let isConfigNews = true;
  let isAuthStateNews = true;
  followLocalModels();
  followVoiceCapability();
  bridge().onOverlayAction(openSettingsFromToast);
  bridge().onConfigStateChanged((config) => {
    isConfigNews = false;
    acceptChangedConfig(config);
  });
  bridge().onAuthStateChanged((authState) => {
    isAuthStateNews = false;
    acceptAuthState(authState);
  });
  addEventListener("beforeunload", keepUnsavedSettings);

  try {
    const [config, runtimePolicy, authState] = await Promise.all([
      bridge().getConfig(),
      bridge().getRuntimePolicy(),
      bridge().getAuthState(),
    ]);
    updateRuntimeField("runtimePolicy", runtimePolicy);
    // What was pushed meanwhile is newer than these answers.
    if (isConfigNews) acceptStoredConfig(config);
    if (isAuthStateNews) acceptAuthState(authState);
  } catch (error) {
    const message = formatUserFacingErrorText(error, "startup configuration load");
    useAccountStatusStore.setState({ message, isError: true });
    reportDictationErrorToEngine(message);
  }
  useBootstrapStore.setState({ hasBootstrapped: true });
}
