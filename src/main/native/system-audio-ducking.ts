import { setTimeout as delay } from "node:timers/promises";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type {
  PlaybackActivitySnapshot,
  SystemAudioDuckingResult,
} from "../../shared/native/system-audio.ts";
import { type LoweredVolumes, loadLoweredVolumes, saveLoweredVolumes } from "./lowered-volumes.ts";
import {
  createPlatformAdapter,
  normalizeVolumeScalar,
  type SystemVolume,
} from "./system-volume.ts";

const DEFAULT_DUCK_VOLUME = 0.2;
const QUIT_RESTORE_TIMEOUT_MS = 1000;
/** Longer than a helper program that failed is kept from starting again. */
const FIRST_RETRY_MS = 500;
/** For earbuds that stay in their case. */
const LONGEST_RETRY_MS = 60_000;
/** Devices round a volume to steps of their own. */
const VOLUME_STEP = 0.05;

type SystemAudioDuckingManager = {
  acquire: () => Promise<SystemAudioDuckingResult>;
  release: () => Promise<SystemAudioDuckingResult>;
  /** Gives up every lock, whoever holds it. */
  reset: () => Promise<void>;
  /** Raises what a killed controller left lowered; call when this one starts. */
  restoreAfterKill: () => Promise<void>;
  getPlaybackActivity: () => Promise<PlaybackActivitySnapshot>;
};

/** From the first lock to the last release. */
type DuckingPeriod = { locks: number; lowered: string | null };

const UNSUPPORTED: SystemAudioDuckingResult = { success: false, supported: false, active: false };

const UNSUPPORTED_ACTIVITY: PlaybackActivitySnapshot = {
  success: false,
  supported: false,
  active: false,
  muted: false,
  peak: 0,
  averagePeak: 0,
  threshold: 0,
  samples: 0,
  error: null,
  errorCode: null,
  errorHresult: null,
};

/** Lowers the playback volume while at least one recording holds a lock. */
export function createSystemAudioDuckingManager(
  options: {
    platform?: string;
    adapter?: SystemVolume | null;
    duckVolume?: number;
    logger?: Pick<Console, "info" | "warn">;
  } = {},
): SystemAudioDuckingManager {
  const adapter =
    options.adapter === undefined ? createPlatformAdapter(options.platform) : options.adapter;
  const duckVolume = normalizeVolumeScalar(options.duckVolume, DEFAULT_DUCK_VOLUME);
  const logger = options.logger ?? console;

  let period: DuckingPeriod | null = null;
  let knownLowered: LoweredVolumes | undefined;
  let retry: NodeJS.Timeout | undefined;
  /** Locks are counted at once, but the volume changes in turn: a restore can't overtake its duck. */
  let lastVolumeChange: Promise<unknown> = Promise.resolve();

  function afterLastVolumeChange<T>(change: () => Promise<T>): Promise<T> {
    const result = lastVolumeChange.then(change);
    lastVolumeChange = result;
    return result;
  }

  async function acquire(): Promise<SystemAudioDuckingResult> {
    if (!adapter) return UNSUPPORTED;
    if (period) {
      period.locks += 1;
      return { success: true, supported: true, active: true };
    }
    const started: DuckingPeriod = { locks: 1, lowered: null };
    period = started;
    return afterLastVolumeChange(() => lower(adapter, started));
  }

  async function lower(
    volume: SystemVolume,
    current: DuckingPeriod,
  ): Promise<SystemAudioDuckingResult> {
    // Or what an earlier recording left lowered would pass for the user's own volume.
    await raiseLowered(volume);
    try {
      const before = await volume.getVolumeState();
      const changed = !before.muted && before.volume > duckVolume;
      if (changed) {
        // Before it is lowered: a request that timed out may have been carried out all the same.
        current.lowered = before.device;
        saveLoweredVolumes(getLowered().set(before.device, before.channels ?? [before.volume]));
        await volume.setVolumeLevel(before.device, duckVolume);
      }
      logger.info(describeDucking(changed, before.muted, changed ? duckVolume : before.volume));
      return { success: true, supported: true, active: true, changed };
    } catch (error) {
      logger.warn(`Failed to lower system audio during recording: ${errorMessage(error)}`);
      current.locks -= 1;
      if (current.locks <= 0 && period === current) {
        period = null;
        await restore(volume, current);
      }
      return { success: false, supported: true, active: false, error: errorMessage(error) };
    }
  }

  async function release(): Promise<SystemAudioDuckingResult> {
    if (!adapter) return UNSUPPORTED;
    if (!period) return { success: true, supported: true, active: false };
    period.locks -= 1;
    if (period.locks > 0) return { success: true, supported: true, active: true };
    const ended = period;
    period = null;
    return afterLastVolumeChange(() => restore(adapter, ended));
  }

  async function restore(
    volume: SystemVolume,
    { lowered }: DuckingPeriod,
  ): Promise<SystemAudioDuckingResult> {
    const error = await raiseLowered(volume);
    if (error === null || lowered === null || !getLowered().has(lowered)) {
      return { success: true, supported: true, active: false, changed: lowered !== null };
    }
    logger.warn(`Failed to restore system audio volume: ${error}`);
    return { success: false, supported: true, active: false, error };
  }

  const getLowered = () => {
    knownLowered ??= loadLoweredVolumes();
    return knownLowered;
  };

  /**
   * Whatever is the default device by now. One that can't be reached is tried again: a headset keeps
   * its low volume while it is away, and some go away for as long as their microphone is open.
   */
  async function raiseLowered(
    volume: SystemVolume,
    retryMs = FIRST_RETRY_MS,
  ): Promise<string | null> {
    clearTimeout(retry);
    const lowered = getLowered();
    if (lowered.size === 0) return null;
    let failure: string | null = null;
    for (const [device, volumes] of lowered) {
      try {
        const { volume: now } = await volume.getVolumeState(device);
        // Unless it was changed meanwhile.
        if (Math.abs(now - duckVolume) < VOLUME_STEP) {
          await volume.setVolumeLevel(device, ...volumes);
        }
        lowered.delete(device);
      } catch (error) {
        failure = errorMessage(error);
      }
    }
    saveLoweredVolumes(lowered);
    if (failure !== null) {
      const nextRetryMs = Math.min(retryMs * 2, LONGEST_RETRY_MS);
      retry = setTimeout(() => void raiseUnlessRecording(volume, nextRetryMs), retryMs).unref();
    }
    return failure;
  }

  async function raiseUnlessRecording(volume: SystemVolume, retryMs?: number): Promise<void> {
    // The end of the recording sees to it.
    if (!period) await afterLastVolumeChange(() => raiseLowered(volume, retryMs));
  }

  async function restoreAfterKill(): Promise<void> {
    if (adapter) await raiseUnlessRecording(adapter);
  }

  async function reset(): Promise<void> {
    while (period) void release();
    // Also the change of an earlier release: at quit, the pages' end has already given up the locks.
    await lastVolumeChange;
  }

  async function getPlaybackActivity(): Promise<PlaybackActivitySnapshot> {
    if (!adapter?.getPlaybackActivity) return UNSUPPORTED_ACTIVITY;
    try {
      return await adapter.getPlaybackActivity();
    } catch (error) {
      const message = errorMessage(error);
      logger.warn(`Failed to inspect system audio playback activity: ${message}`);
      return { ...UNSUPPORTED_ACTIVITY, error: message };
    }
  }

  return { acquire, release, reset, restoreAfterKill, getPlaybackActivity };
}

function describeDucking(changed: boolean, muted: boolean, volume: number): string {
  const percent = `${Math.round(volume * 100)}%`;
  if (changed) {
    return `System audio ducking applied while recording: lowered volume to ${percent}.`;
  }
  const reason = muted ? "already muted" : "not active enough to lower";
  return `System audio ducking not applied while recording: playback was ${reason} at ${percent}.`;
}

/** The controller's one manager: every recording's lock counts here. */
export const systemAudioDucking = createSystemAudioDuckingManager();

/** Call before the system-audio program is stopped; a program that hangs must not hold up the quit. */
export async function restoreSystemAudioBeforeQuit(): Promise<void> {
  const timeout = delay(QUIT_RESTORE_TIMEOUT_MS, undefined, { ref: false });
  await Promise.race([systemAudioDucking.reset(), timeout]);
}
