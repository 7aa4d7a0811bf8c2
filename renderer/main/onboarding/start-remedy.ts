import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { PlatformPermissionKind } from "../../../src/shared/native/platform-permissions.ts";
import type { VoiceStartPlan } from "../../../src/shared/voice-capability/voice-start.ts";
import { handleSelectSettingsSection, handleSelectTab } from "../state/main-view-navigation.ts";
import { useSignedInOnboardingStore } from "../state/signed-in-onboarding-store.ts";
import { refreshVoiceCapability } from "../state/voice-capability-store.ts";
import { walkthrough } from "./walkthrough-store.ts";

export type StartBlocker = Extract<VoiceStartPlan, { ready: false }>["blocker"];

const PERMISSION_OF_BLOCKER: Partial<Record<StartBlocker["code"], PlatformPermissionKind>> = {
  "accessibility-permission": "accessibility",
  "input-monitoring-permission": "input-monitoring",
};

function openDictationSettings(): void {
  // It covers every tab. The Dictation tab offers to go on with it.
  if (useSignedInOnboardingStore.getState().isOpen) walkthrough.exit();
  handleSelectSettingsSection("transcription");
  handleSelectTab("settings");
}

async function requestPermission(code: StartBlocker["code"]): Promise<void> {
  const kind = PERMISSION_OF_BLOCKER[code] ?? "microphone";
  // The next look at the capability says whether it was granted.
  await bridge()
    .requestPlatformPermission(kind)
    .catch(() => {});
  await refreshVoiceCapability();
}

/** Whether the settings are where it is mended. */
export const isMendedInSettings = ({ code }: StartBlocker): boolean =>
  code === "transcription-model" || code === "settings-required";

/** Does what can be done from here about what stands in the way of a start. */
export async function mend(blocker: StartBlocker): Promise<void> {
  if (isMendedInSettings(blocker)) openDictationSettings();
  else if (blocker.action === "request-permission") await requestPermission(blocker.code);
  else await refreshVoiceCapability();
}
