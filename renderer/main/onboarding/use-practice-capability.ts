import { useCallback, useEffect, useState } from "react";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { PlatformPermissionKind } from "../../../src/shared/native/platform-permissions.ts";
import type {
  VoiceCapabilitySnapshot,
  VoiceStartPlan,
} from "../../../src/shared/voice-capability/voice-start.ts";

type Blocker = Extract<VoiceStartPlan, { ready: false }>["blocker"];

const PERMISSION_OF_BLOCKER: Partial<Record<Blocker["code"], PlatformPermissionKind>> = {
  "accessibility-permission": "accessibility",
  "input-monitoring-permission": "input-monitoring",
};

/** Whether the account and this computer allow a practice, followed while the walkthrough is open. */
export function usePracticeCapability() {
  const [snapshot, setSnapshot] = useState<VoiceCapabilitySnapshot | null>(null);
  const [isRefreshing, setRefreshing] = useState(false);

  const refresh = useCallback(async () => {
    setRefreshing(true);
    try {
      setSnapshot(await bridge().getVoiceCapability());
    } catch (error) {
      console.warn("Failed to refresh onboarding voice capability:", errorMessage(error));
      setSnapshot(null);
    }
    setRefreshing(false);
  }, []);

  useEffect(() => {
    refresh();
    return bridge().onVoiceCapabilityState(setSnapshot);
  }, [refresh]);

  return {
    snapshot,
    isRefreshing,
    async retry({ action, code }: Blocker): Promise<void> {
      if (action === "request-permission") {
        const kind = PERMISSION_OF_BLOCKER[code] ?? "microphone";
        // The next look at the capability says whether it was granted.
        await bridge()
          .requestPlatformPermission(kind)
          .catch(() => {});
      }
      await refresh();
    },
  };
}
