import { useEffect } from "react";
import { create } from "zustand";
import {
  type AppUpdateState,
  unsupportedAppUpdateState,
} from "../../../src/shared/cloud/app-update.ts";
import type { OperationResult } from "../../../src/shared/ipc/operation-result.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";

interface AppUpdateStore {
  state: AppUpdateState | null;
  initialized: boolean;
  /** Follows the updater from the first call on. */
  initialize(): Promise<void>;
  check(): Promise<AppUpdateState>;
  install(): Promise<OperationResult>;
  openReleaseNotes(): Promise<OperationResult>;
}

const useAppUpdateStore = create<AppUpdateStore>((set, get) => ({
  state: null,
  initialized: false,
  async initialize() {
    if (get().initialized) return;
    set({ initialized: true });
    bridge().onAppUpdateStateChanged((state) => set({ state }));
    try {
      set({ state: await bridge().getAppUpdateState() });
    } catch (error) {
      const message = (error instanceof Error && error.message) || "App updates are unavailable.";
      set({ state: { ...unsupportedAppUpdateState(), phase: "error", message } });
    }
  },
  async check() {
    const state = await bridge().checkForAppUpdate();
    set({ state });
    return state;
  },
  install: () => bridge().installAppUpdate(),
  openReleaseNotes: () => bridge().openAppReleaseNotes(),
}));

export function useAppUpdate(): AppUpdateStore {
  const store = useAppUpdateStore();
  const { initialize } = store;
  useEffect(() => void initialize(), [initialize]);
  return store;
}
