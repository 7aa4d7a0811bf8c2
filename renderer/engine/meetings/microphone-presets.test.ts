/*
 * Checks which microphone requests each preset yields, and in what order, running every row once
 * with a device id and once with a blank one.
 */
import { expect, test } from "vitest";
import { createMeetingMicConstraintAttempts, type MeetingDspPreset } from "./microphone-presets.ts";

/**
 * Only an explicit false drops a setting: `raw_mic` sends three false values for `{}`, but an
 * empty request for this.
 */
const NOTHING = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
const clean = { noiseSuppression: true, autoGainControl: true };
const raw = { noiseSuppression: false, autoGainControl: false };

test.each<[MeetingDspPreset, MediaTrackSupportedConstraints, object[]]>([
  [
    "browser_full",
    {},
    [
      { echoCancellation: { ideal: "all" }, ...clean },
      { echoCancellation: true, ...clean },
    ],
  ],
  ["browser_full", { echoCancellation: false }, [clean]],
  [
    "browser_echo_only",
    {},
    [
      { echoCancellation: { ideal: "remote-only" }, ...raw },
      { echoCancellation: true, ...raw },
    ],
  ],
  ["browser_echo_only", { echoCancellation: false }, [raw]],
  ["raw_mic", {}, [{ echoCancellation: false, ...raw }]],
  ["raw_mic", NOTHING, [{}]],
])("%s, with %o, asks in turn", (preset, supported, requests) => {
  const deviceId = { exact: "desk" };
  // The padded id must arrive trimmed, in the fallback request as well as the first.
  expect(createMeetingMicConstraintAttempts(preset, supported, " desk ")).toEqual(
    requests.map((audio) => ({ audio: { ...audio, deviceId } })),
  );
  // Spaces trim to an empty string, so no request names a device.
  expect(createMeetingMicConstraintAttempts(preset, supported, "  ")).toEqual(
    requests.map((audio) => ({ audio })),
  );
});
