import { hasLostSignIn, type PublicAuthState } from "../../../src/shared/cloud/account.ts";
import type { AppConfig } from "../../../src/shared/settings/app-config.ts";
import { settingsDraftController } from "../settings/settings-draft-controller.ts";
import { mainViewStore } from "../state/main-view-store.ts";
import {
  getRuntimeAuthState,
  getRuntimeConfig,
  updateRuntimeField,
} from "../state/runtime-state.ts";
import { useSignedInOnboardingStore } from "../state/signed-in-onboarding-store.ts";
import { useAccountStatusStore } from "./account-status-store.ts";

/** The settings of a start or of another account. */
export function acceptStoredConfig(config: AppConfig): void {
  updateRuntimeField("config", config);
  settingsDraftController.hydrate(config);
}

/** Settings that changed elsewhere: what a page has unsaved stays on top of them. */
export function acceptChangedConfig(config: AppConfig): void {
  updateRuntimeField("config", config);
  settingsDraftController.replaceExternal(config);
}

export function acceptAuthState(authState: PublicAuthState): void {
  const previous = getRuntimeAuthState();
  updateRuntimeField("authState", authState);
  mainViewStore.getState().syncAuthState(authState);
  // Or the welcome screen would still say "Signed in." beside its link for that.
  if (hasLostSignIn(authState) && !hasLostSignIn(previous)) {
    useAccountStatusStore.setState({
      message: "Your sign-in has ended. Sign in again.",
      isError: false,
    });
  }
  // A sign-out takes the walkthrough off the page before it could end itself.
  if (!authState.isAuthenticated) useSignedInOnboardingStore.getState().close();

  const config = getRuntimeConfig();
  if (!config) return;
  // What the pages offer depends on the account too.
  settingsDraftController.replaceExternal(config);
  if (authState.userId !== previous.userId) settingsDraftController.clearAccountDrafts();
}
