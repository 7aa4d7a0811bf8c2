import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import type { UserContext } from "../../../../src/shared/settings/app-config.ts";
import { getRuntimeAuthState } from "../../state/runtime-state.ts";
import type { SettingsSection } from "../settings-section.ts";

/** The draft is the text as it was typed, spaces and all: whoever stores it trims it. */
export const profileSection: SettingsSection<UserContext> = {
  project: ({ userContext }) => userContext,
  async save(draft) {
    if (!getRuntimeAuthState().entitlements.preferencesAccess) {
      throw new Error("Sign in to manage cloud user preferences.");
    }
    return bridge().saveUserContext(draft);
  },
};
