import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { PlaybackActivitySnapshot } from "../../shared/native/system-audio.ts";
import { trimmed } from "../../shared/trimmed.ts";
import { execNativeSystemAudioJson } from "./native-system-audio.ts";

const PACTL_TIMEOUT_MS = 2000;
const PACTL_MAX_OUTPUT_BYTES = 1024 * 1024;

type VolumeState = {
  /** What the device is called, so that it is found again when it isn't the default one any more. */
  device: string;
  muted: boolean;
  volume: number;
  /** What to set for things to be as they were, where that takes more than the one volume. */
  channels?: number[];
};

/** The volume of a playback device: of the default one, unless another is named. */
export type SystemVolume = {
  getVolumeState: (device?: string) => Promise<VolumeState>;
  /** One for all channels, or one for each. */
  setVolumeLevel: (device: string, ...volumes: number[]) => Promise<void>;
  getPlaybackActivity?: () => Promise<PlaybackActivitySnapshot>;
};

/** Null where the volume can't be reached. */
export function createPlatformAdapter(platform: string = process.platform): SystemVolume | null {
  if (platform === "win32" || platform === "darwin") return helperVolume;
  return platform === "linux" ? pactlVolume : null;
}

/** The program reaches the default device only. */
const helperVolume: SystemVolume = {
  async getVolumeState() {
    const reply = await execNativeSystemAudioJson("get_volume");
    return { device: "default", ...normalizeVolumeState(reply) };
  },
  async setVolumeLevel(_device, volume) {
    await execNativeSystemAudioJson("set_volume", { volume: normalizeVolumeScalar(volume) });
  },
  async getPlaybackActivity() {
    return normalizePlaybackActivitySnapshot(await execNativeSystemAudioJson("get_activity"));
  },
};

const pactlVolume: SystemVolume = {
  async getVolumeState(named) {
    const device = named ?? (await runPactl("get-default-sink"));
    const mute = await runPactl("get-sink-mute", device);
    const answer = await runPactl("get-sink-volume", device);
    // One side may be louder than the other, and either beyond 100 %.
    const channels = [...answer.matchAll(/(\d+)%/g)].map(([, percent]) => Number(percent) / 100);
    if (channels.length === 0) throw new Error("pactl named no volume.");
    const state = { muted: /yes/i.test(mute), volume: Math.max(...channels) };
    return { device, ...normalizeVolumeState(state), channels };
  },
  async setVolumeLevel(device, ...volumes) {
    const percents = volumes.map((volume) => `${Math.round(volume * 100)}%`);
    await runPactl("set-sink-volume", device, ...percents);
  },
};

async function runPactl(...args: string[]): Promise<string> {
  const { stdout } = await promisify(execFile)("pactl", args, {
    // The tool speaks the user's language, "yes" included.
    env: { ...process.env, LC_ALL: "C" },
    timeout: PACTL_TIMEOUT_MS,
    maxBuffer: PACTL_MAX_OUTPUT_BYTES,
    windowsHide: true,
  });
  return stdout.trim();
}

export function normalizeVolumeScalar(value: unknown, fallback = 0.2): number {
  const volume = Number(value);
  return Number.isFinite(volume) ? Math.min(1, Math.max(0, volume)) : fallback;
}

function normalizeVolumeState(reply: { muted?: unknown; volume?: unknown }) {
  return { muted: reply.muted === true, volume: normalizeVolumeScalar(reply.volume, 1) };
}

function normalizePlaybackActivitySnapshot(
  reply: Record<string, unknown>,
): PlaybackActivitySnapshot {
  return {
    success: true,
    supported: reply.supported === true,
    active: reply.active === true,
    muted: reply.muted === true,
    peak: readMeter(reply.peak),
    averagePeak: readMeter(reply.averagePeak),
    threshold: readMeter(reply.threshold),
    samples: Math.floor(readMeter(reply.samples)),
    error: trimmed(reply.error) || null,
    errorCode: trimmed(reply.errorCode) || null,
    errorHresult: readOptionalInteger(reply.errorHresult),
  };
}

function readMeter(value: unknown): number {
  const figure = Number(value);
  return Number.isFinite(figure) ? Math.max(0, figure) : 0;
}

function readOptionalInteger(value: unknown): number | null {
  if (value === undefined || value === null) return null;
  const integer = Math.trunc(Number(value));
  return Number.isFinite(integer) ? integer : null;
}
