import type { PowerEventPayload, PowerEventType } from "../../shared/engine/voice-types.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import type { AuthManager } from "../account/auth-manager.ts";
import type { AppUpdater } from "../cloud/app-updater.ts";
import { registerHotkey } from "../hotkeys/hotkeys.ts";
import { isDictationRecording } from "../overlay/overlay-state.ts";
import {
  positionOverlayWindow,
  reassertOverlayAfterWake,
} from "../overlay/placement/overlay-moves.ts";
import { dispatchOverlayAction } from "../overlay-controls/dispatch-overlay-action.ts";
import type { AccountPreferences } from "../settings/account-preferences.ts";
import type { LiveSettings } from "../settings/live-settings.ts";
import { recoverRendererWindowsAfterWake } from "../surfaces/surface-recovery.ts";
import { sendToSurface } from "../surfaces/window-state.ts";

type WakeType = Exclude<PowerEventType, "suspend">;

export type PowerEventsOptions = {
  liveSettings: Pick<LiveSettings, "getConfig">;
  accountPreferences: Pick<AccountPreferences, "syncSharedPreferencesAfterAuth">;
  authManager: Pick<AuthManager, "refreshIfNeeded">;
  appUpdater: Pick<AppUpdater, "handleResume">;
  /** Never rejects. */
  rewarmAfterWake?: (config: AppConfig, reason: string) => Promise<unknown>;
};

export function createPowerEvents({
  liveSettings,
  accountPreferences,
  authManager,
  appUpdater,
  rewarmAfterWake,
}: PowerEventsOptions) {
  function sendPowerEvent(type: PowerEventType, extra: Partial<PowerEventPayload> = {}): void {
    const payload: PowerEventPayload = { type, triggeredAtMs: Date.now(), ...extra };
    sendToSurface("engine", "power-event", payload);
    sendToSurface("copilot-panel", "power-event", payload);
  }

  /** Runs once for a recovery, also when several wake events share it. */
  function onRecoveryStart(type: WakeType): void {
    registerHotkey.resetInputState(`wake-recovery:${type}`);
    void rewarmAfterWake?.(liveSettings.getConfig(), `wake-${type}`);
  }

  async function recoverWindows(type: WakeType): Promise<number> {
    try {
      return await recoverRendererWindowsAfterWake(type, { onStart: () => onRecoveryStart(type) });
    } catch (error) {
      console.warn("Wake renderer recovery failed:", errorMessage(error));
      return 0;
    }
  }

  async function handleWakePowerEvent(type: WakeType): Promise<void> {
    const reloaded = await recoverWindows(type);
    positionOverlayWindow();
    reassertOverlayAfterWake();
    sendPowerEvent(type, { wakeRecoveryCompleted: true });
    if (reloaded > 0) {
      console.warn(`Wake renderer recovery reloaded ${reloaded} window(s) after ${type}.`);
    }
  }

  async function refreshAccountAfterWake(label: string, pullPreferences: boolean): Promise<void> {
    try {
      await authManager.refreshIfNeeded({ force: false });
      if (pullPreferences) await accountPreferences.syncSharedPreferencesAfterAuth();
    } catch (error) {
      console.info(`${label} auth refresh skipped:`, errorMessage(error));
    }
  }

  return {
    handleWakePowerEvent,
    handleSuspend(): void {
      sendPowerEvent("suspend");
    },
    /** Nobody dictates into a locked screen. What was said is kept, and the microphone closes. */
    handleLockScreen(): void {
      if (!isDictationRecording()) return;
      const triggeredAtMs = Date.now();
      void dispatchOverlayAction({ type: "stop", source: "lock-screen", triggeredAtMs });
    },
    handleResume(): void {
      void handleWakePowerEvent("resume");
      appUpdater.handleResume();
      void refreshAccountAfterWake("Resume", true);
    },
    handleUnlockScreen(): void {
      void handleWakePowerEvent("unlock-screen");
      void refreshAccountAfterWake("Unlock", false);
    },
  };
}
