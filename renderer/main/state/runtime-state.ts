import { useSyncExternalStore } from "react";
import {
  getRuntimeField,
  type RuntimeAdapterStore,
  type RuntimeField,
  readRuntimeAdapterSnapshot,
  setRuntimeField,
  subscribeRuntimeState,
} from "../../../src/shared/engine/runtime-adapter.ts";

let snapshot = readRuntimeAdapterSnapshot();
// The first to hear of a change, so that every view below reads the new state.
subscribeRuntimeState(() => {
  snapshot = readRuntimeAdapterSnapshot();
});

export function subscribeRuntimeField(key: RuntimeField, listener: () => void): () => void {
  return subscribeRuntimeState((change) => {
    if (change.key === key) listener();
  });
}

/** What this window knows of the settings, the account and the running recording. */
export function useRuntimeStateField<Key extends RuntimeField>(key: Key): RuntimeAdapterStore[Key] {
  return useSyncExternalStore(
    (listener) => subscribeRuntimeField(key, listener),
    () => snapshot[key],
  );
}

/** Stores a value with its gaps filled; one that is already there disturbs nobody. */
export function updateRuntimeField<Key extends RuntimeField>(
  key: Key,
  value: RuntimeAdapterStore[Key],
): RuntimeAdapterStore[Key] {
  return setRuntimeField(key, readRuntimeAdapterSnapshot({ [key]: value })[key]);
}

export const getRuntimeConfig = () => getRuntimeField("config");
export const getRuntimeAuthState = () => getRuntimeField("authState");

/** Asked at the moment of an action that must not disturb a recording. */
export const isRuntimeRecording = () => getRuntimeField("isRecording");
export const isRuntimeProcessing = () => getRuntimeField("isProcessing");
