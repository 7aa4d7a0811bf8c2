import type { PublicAuthState } from "../../../src/shared/cloud/account.ts";
import { getRuntimeField, setRuntimeField } from "../../../src/shared/engine/runtime-adapter.ts";
import type { AppConfig } from "../../../src/shared/settings/app-config.ts";
import type { RuntimePolicy } from "../../../src/shared/settings/runtime-policy.ts";
import { releaseIdleQuickRecordingMicrophone } from "../audio/microphone.ts";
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
  if (authState) setRuntimeField("authState", authState);
  if (config) applyConfig(config);
  if (runtimePolicy) setRuntimeField("runtimePolicy", runtimePolicy);
  syncPreparedVoiceSessions();
}
