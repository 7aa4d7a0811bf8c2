/*
 * Writes new settings, account state and policy into the runtime fields and then brings the
 * prepared voice sessions in line with them. Parts missing from an update leave their fields as
 * they were.
 */
import { releaseIdleQuickRecordingMicrophone } from "../../src/shared/audio/microphone.ts";
import type { PublicAuthState } from "../../src/shared/cloud/account.ts";
import type { AppConfig } from "../../src/shared/settings/app-config.ts";
import type { RuntimePolicy } from "../../src/shared/settings/runtime-policy.ts";
import { syncPreparedVoiceSessions } from "../../src/shared/voice/runtime-actions.ts";
import { getRuntimeField, setRuntimeField } from "../../src/shared/voice/runtime-adapter.ts";

function usesSameMicrophone(before: AppConfig, after: AppConfig): boolean {
  const [old, current] = [before.app.microphone, after.app.microphone];
  return (
    old?.permissionMode === current?.permissionMode && old?.inputDeviceId === current?.inputDeviceId
  );
}

function applyConfig(config: AppConfig): void {
  const previous = getRuntimeField("config");
  // The comparison needs the old config, so it must run before the field is overwritten. A first
  // config releases nothing, as there is no earlier choice of microphone to give up.
  if (previous && !usesSameMicrophone(previous, config)) releaseIdleQuickRecordingMicrophone();
  setRuntimeField("config", config);
  setRuntimeField("cleanupRules", config.cleanupRules ?? null);
}

export function applyEngineRuntimeUpdate({
  config,
  runtimePolicy,
  authState,
}: {
  config?: AppConfig;
  runtimePolicy?: RuntimePolicy;
  authState?: PublicAuthState;
}): void {
  if (authState) setRuntimeField("authState", authState);
  if (config) applyConfig(config);
  if (runtimePolicy) setRuntimeField("runtimePolicy", runtimePolicy);
  // Runs last so that it sees all the new values together, and it runs even when the update was
  // empty.
  syncPreparedVoiceSessions();
}
