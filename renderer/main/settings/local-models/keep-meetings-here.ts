import { mainViewStore } from "../../state/main-view-store.ts";
import { readPageStorage, writePageStorage } from "../../state/page-storage.ts";
import {
  getRuntimeAuthState,
  getRuntimeConfig,
  subscribeRuntimeField,
} from "../../state/runtime-state.ts";
import { settingsDraftController } from "../settings-draft-controller.ts";
import { useSettingsUiStore } from "../settings-ui-store.ts";

/** Who had no plan when Tovrin last knew of it. */
const FREE_USER_KEY = "tovrin.freeUser";

const isSavedAs = (mode: "cloud" | "local") => getRuntimeConfig()?.routing.meeting.mode === mode;

/**
 * Without a right to the cloud, "Local" is all that there is to choose, and nobody saves it: the
 * settings still say "cloud". A plan that brings the right would take the next meeting there.
 */
function saveOnlyChoice(): void {
  const { account, entitlements } = getRuntimeAuthState();
  // Until the service has told of the account, a right to the cloud may be missing for no reason.
  const hasNoChoice = account && entitlements.meetingAccess && !entitlements.meetingCloudAccess;
  const { state } = useSettingsUiStore.getState().meetingLocalModelStatus;
  if (hasNoChoice && state === "ready" && isSavedAs("cloud")) {
    settingsDraftController.save("meeting").catch(() => {});
  }
}

/** Many buy a plan for the sake of the cloud, and would not notice that it isn't used. */
async function offerCloud(): Promise<void> {
  const { toast } = await import("sonner");
  const notice = toast.info("Your meetings stay on this computer", {
    description: "With your new plan you can also choose the cloud for them.",
    duration: Number.POSITIVE_INFINITY,
    action: {
      label: "Open settings",
      onClick() {
        const { setActiveTab, requestSettingsNavigation } = mainViewStore.getState();
        setActiveTab("settings");
        requestSettingsNavigation("meeting", "external");
      },
    },
  });
  // It would also cover why to sign in again, and tell the next account of a plan that it may not have.
  const takeBack = () => {
    if (isSavedAs("local") && getRuntimeAuthState().entitlements.meetingCloudAccess) return;
    toast.dismiss(notice);
    for (const stop of stops) stop();
  };
  const stops = [
    subscribeRuntimeField("config", takeBack),
    subscribeRuntimeField("authState", takeBack),
  ];
}

/** At a start, too: many buy a plan while Tovrin is closed. */
function noticeNewPlan(): void {
  const { userId, tier, entitlements } = getRuntimeAuthState();
  if (!userId || !getRuntimeConfig()) return;
  const wasFree = readPageStorage(FREE_USER_KEY) === userId;
  writePageStorage(FREE_USER_KEY, tier === "free" ? userId : null);
  const hasBoughtPlan = wasFree && tier === "pro" && entitlements.meetingCloudAccess;
  if (hasBoughtPlan && isSavedAs("local")) offerCloud();
}

/** No meeting leaves the computer because of a plan: only because its user chose the cloud. */
export function keepMeetingsHere(): void {
  subscribeRuntimeField("authState", noticeNewPlan);
  subscribeRuntimeField("config", () => {
    noticeNewPlan();
    // Also after a reset, which brings the cloud back.
    saveOnlyChoice();
  });
  useSettingsUiStore.subscribe(({ meetingLocalModelStatus }, before) => {
    if (meetingLocalModelStatus !== before.meetingLocalModelStatus) saveOnlyChoice();
  });
}
