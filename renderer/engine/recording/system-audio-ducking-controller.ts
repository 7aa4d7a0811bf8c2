import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { state } from "../state/runtime-state.ts";

type PlaybackActivity = { platform: string; supported: boolean; active: boolean };

type SystemAudioDuckingController = {
  acquire: () => Promise<void>;
  release: () => Promise<void>;
  getPlaybackActivity: () => Promise<PlaybackActivity>;
  shouldMute: () => boolean;
};

const UNKNOWN_ACTIVITY: PlaybackActivity = { platform: "unknown", supported: false, active: false };

function shouldMuteSystemAudioWhileRecording(): boolean {
  return state.config?.app.muteSystemAudioOnHotkeyRecording !== false;
}

/** Holds at most one lock on the lowered playback volume, for the recorder that owns it. */
export function createSystemAudioDuckingController(): SystemAudioDuckingController {
  let active = false;
  let releases = 0;

  async function acquire(): Promise<void> {
    if (active || !shouldMuteSystemAudioWhileRecording()) return;
    const releasesBefore = releases;
    const result = await bridge()
      .acquireSystemAudioDucking?.()
      .catch(() => null);
    if (result?.active !== true) return;
    // The recording may have ended while the volume was being lowered; its release came too early.
    if (active || releases !== releasesBefore) await giveUpLock();
    else active = true;
  }

  async function release(): Promise<void> {
    releases += 1;
    if (!active) return;
    active = false;
    await giveUpLock();
  }

  async function giveUpLock(): Promise<void> {
    await bridge()
      .releaseSystemAudioDucking?.()
      .catch(() => null);
  }

  async function getPlaybackActivity(): Promise<PlaybackActivity> {
    if (!shouldMuteSystemAudioWhileRecording()) return UNKNOWN_ACTIVITY;
    const activity = await bridge()
      .getSystemAudioPlaybackActivity?.()
      .catch(() => null);
    if (!activity) return UNKNOWN_ACTIVITY;
    return {
      platform: activity.platform || "unknown",
      supported: activity.supported === true,
      active: activity.active === true,
    };
  }

  return { acquire, release, getPlaybackActivity, shouldMute: shouldMuteSystemAudioWhileRecording };
}

/** Other applications are lowered once, whichever recording asked for it. */
export const recordingAudioDucking = createSystemAudioDuckingController();
