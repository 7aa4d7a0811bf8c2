import type { MeetingCaptureMode } from "../../../src/shared/settings/app-config.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";

/** How much of the platform's own voice processing the meeting microphone gets. */
export type MeetingDspPreset = "browser_full" | "browser_echo_only" | "raw_mic";

const DEFAULT_MEETING_DSP_PRESET: MeetingDspPreset = "browser_full";

/** `echoCancellation` may name a mode, which the platform's own type does not know yet. */
interface MeetingMicRequest {
  audio: {
    echoCancellation?: boolean | { ideal: "all" | "remote-only" };
    noiseSuppression?: boolean;
    autoGainControl?: boolean;
    deviceId?: { exact: string };
  };
}

const PRESETS: Record<
  MeetingDspPreset,
  { echoModes: (boolean | "all" | "remote-only")[]; cleans: boolean }
> = {
  browser_full: { echoModes: ["all", true], cleans: true },
  browser_echo_only: { echoModes: ["remote-only", true], cleans: false },
  raw_mic: { echoModes: [false], cleans: false },
};

/** One microphone for a whole room must hear everybody, the loudspeakers included. */
export function getMeetingDspPresetForCaptureMode(
  captureMode: MeetingCaptureMode,
): MeetingDspPreset {
  return captureMode === "microphone" ? "raw_mic" : DEFAULT_MEETING_DSP_PRESET;
}

/** The requests to try in this order. What the platform does not support is left out, not set. */
export function createMeetingMicConstraintAttempts(
  preset: MeetingDspPreset,
  supported: MediaTrackSupportedConstraints = {},
  deviceId = "",
): MeetingMicRequest[] {
  const { echoModes, cleans } = PRESETS[preset];
  const device = trimmed(deviceId);
  const request = (echoMode?: boolean | "all" | "remote-only"): MeetingMicRequest => ({
    audio: {
      ...(echoMode !== undefined && {
        echoCancellation: typeof echoMode === "string" ? { ideal: echoMode } : echoMode,
      }),
      ...(supported.noiseSuppression !== false && { noiseSuppression: cleans }),
      ...(supported.autoGainControl !== false && { autoGainControl: cleans }),
      ...(device && { deviceId: { exact: device } }),
    },
  });
  return supported.echoCancellation === false ? [request()] : echoModes.map(request);
}
