/*
 * Connects the ducking controller to its IPC channels. The methods are handed over detached, so
 * they can't count on `this`.
 */
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { systemAudioDucking } from "./system-audio-ducking.ts";

export function register(_ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.handle("system-audio-ducking-acquire", systemAudioDucking.acquire);
  registry.handle("system-audio-ducking-release", systemAudioDucking.release);
  registry.handle("system-audio-ducking-reset", systemAudioDucking.reset);
  // The platform is added here, so the page gets it together with the activity.
  registry.handle("system-audio-ducking-playback-activity", async () => ({
    platform: process.platform,
    ...(await systemAudioDucking.getPlaybackActivity()),
  }));
}
