import { hasLostSignIn, type PublicAuthState } from "../../../src/shared/cloud/account.ts";
import { getRuntimeField, setRuntimeField } from "../../../src/shared/engine/runtime-adapter.ts";
import { SIGN_IN_HELP } from "../../../src/shared/overlay/overlay-toast.ts";
import type { AppConfig } from "../../../src/shared/settings/app-config.ts";
import type { RuntimePolicy } from "../../../src/shared/settings/runtime-policy.ts";
import { releaseIdleQuickRecordingMicrophone } from "../audio/microphone.ts";
import { persistWaitingHistoryEntries } from "../history/persist-entry.ts";
import { endMeetingAtSignOut, nameHistoryAfterSignOut } from "../meetings/meeting-interruption.ts";
import { showRuntimeToast } from "../pill/toasts.ts";
import { findUnwritten, interruptRecordings } from "./interruption.ts";
import { syncPreparedVoiceSessions } from "./runtime-actions.ts";

function usesSameMicrophone(before: AppConfig, after: AppConfig): boolean {
  const [old, current] = [before.app.microphone, after.app.microphone];
  return (
    old?.permissionMode === current?.permissionMode && old?.inputDeviceId === current?.inputDeviceId
  );
}

function applyConfig(config: AppConfig): void {
  const previous = getRuntimeField("config");
  if (previous && !usesSameMicrophone(previous, config)) releaseIdleQuickRecordingMicrophone();
  setRuntimeField("config", config);
}

/** Whoever signed in last, also after the service has ended that sign-in. */
let lastUserId = "";

/** The next person at this computer must neither be heard nor get the words of the last one. */
function applyAuthState(authState: PublicAuthState): void {
  setRuntimeField("authState", authState);
  if (authState.entitlements.historyAccess) persistWaitingHistoryEntries();
  // Nobody has left where the service has ended the sign-in: what is being said goes on.
  if (hasLostSignIn(authState)) return;
  const formerUserId = lastUserId;
  lastUserId = authState.userId;
  // A sign-in page that was left open in the browser changes the account without a sign-out.
  if (authState.isAuthenticated && (!formerUserId || formerUserId === lastUserId)) return;
  void endMeetingAtSignOut();
  void interruptAtSignOut();
}

async function interruptAtSignOut(): Promise<void> {
  const interruption = interruptRecordings("You were signed out before your words were written.");
  if (!(await findUnwritten(interruption))) return;
  const { isAuthenticated } = getRuntimeField("authState");
  showRuntimeToast({
    title: "Recording interrupted",
    message: `You were signed out. What you said is ${nameHistoryAfterSignOut()}.`,
    variant: "warning",
    durationMs: 10_000,
    comesBackUntilRead: true,
    ...(!isAuthenticated && SIGN_IN_HELP),
  });
}

export interface EngineRuntimeUpdate {
  config?: AppConfig;
  runtimePolicy?: RuntimePolicy;
  authState?: PublicAuthState;
}

export function applyEngineRuntimeUpdate({
  config,
  runtimePolicy,
  authState,
}: EngineRuntimeUpdate): void {
  if (authState) applyAuthState(authState);
  if (config) applyConfig(config);
  if (runtimePolicy) setRuntimeField("runtimePolicy", runtimePolicy);
  syncPreparedVoiceSessions();
}
