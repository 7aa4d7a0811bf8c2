import { type PublicAuthState, signedOutAuthState } from "../cloud/account.ts";
import type { AppConfig } from "../settings/app-config.ts";
import type { RuntimePolicy } from "../settings/runtime-policy.ts";
import type { VoiceSessionTask } from "./voice-types.ts";

/** What a page's runtime code and its views share. Every page that loads this has its own store. */
export interface RuntimeAdapterStore {
  config: AppConfig | null;
  runtimePolicy: RuntimePolicy | null;
  authState: PublicAuthState;
  isRecording: boolean;
  isProcessing: boolean;
  currentMode: VoiceSessionTask;
  overlayImproveWritingEnabled: boolean;
}

export type RuntimeField = keyof RuntimeAdapterStore;

interface RuntimeStateChange {
  key: RuntimeField;
  value: RuntimeAdapterStore[RuntimeField];
  /** The live store, not a copy. */
  snapshot: RuntimeAdapterStore;
}

type RuntimeStateListener = (change: RuntimeStateChange) => void;

export const runtimeState: RuntimeAdapterStore = {
  config: null,
  runtimePolicy: null,
  authState: { ...signedOutAuthState(), lastRefreshError: "" },
  isRecording: false,
  isProcessing: false,
  currentMode: "transcription",
  overlayImproveWritingEnabled: false,
};

const listeners = new Set<RuntimeStateListener>();

/** The live store, not a copy. */
export const getRuntimeSnapshot = (): RuntimeAdapterStore => runtimeState;

export function getRuntimeField<K extends RuntimeField>(key: K): RuntimeAdapterStore[K] {
  return runtimeState[key];
}

export function setRuntimeField<K extends RuntimeField>(
  key: K,
  value: RuntimeAdapterStore[K],
): RuntimeAdapterStore[K] {
  if (Object.is(runtimeState[key], value)) return value;
  runtimeState[key] = value;
  for (const listener of [...listeners]) {
    try {
      listener({ key, value, snapshot: runtimeState });
    } catch {
      // A write must never fail because of whoever watches it.
    }
  }
  return value;
}

export function subscribeRuntimeState(listener: RuntimeStateListener): () => void {
  if (typeof listener !== "function") return () => {};
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

/** A plain copy for views, with every gap filled. */
export function readRuntimeAdapterSnapshot(
  store: Partial<RuntimeAdapterStore> | null = runtimeState,
): RuntimeAdapterStore {
  return {
    config: store?.config ?? null,
    runtimePolicy: store?.runtimePolicy ?? null,
    authState: store?.authState ?? { ...signedOutAuthState(), lastRefreshError: "" },
    isRecording: Boolean(store?.isRecording),
    isProcessing: Boolean(store?.isProcessing),
    currentMode: store?.currentMode?.trim() ? store.currentMode : "transcription",
    overlayImproveWritingEnabled: Boolean(store?.overlayImproveWritingEnabled),
  };
}
