import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import {
  getQuickRecordingMicrophoneInputDeviceId,
  MICROPHONE_ACQUISITION_TIMEOUT_MS,
} from "../audio/microphone.ts";
import { waitForPcmRecorderOperation } from "../audio/pcm-recorder.ts";
import { createMeetingMicConstraintAttempts, type MeetingDspPreset } from "./microphone-presets.ts";
import type { RunningMeeting } from "./running-meeting.ts";

export interface OpenedDevice {
  stream: MediaStream;
  /** The request that opened it. */
  requestedConstraints: object;
  /** The chosen one is away, and may come back. */
  isSubstitute?: boolean;
}

/** The video is never looked at: the platform gives no sound without one. */
const LOOPBACK_REQUEST = { audio: true, video: { width: 1, height: 1, frameRate: 1 } };

export function stopStreamTracks(stream: MediaStream | null): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

export function releaseMeetingDevices(meeting: RunningMeeting): void {
  meeting.devicesClosed.abort();
  stopStreamTracks(meeting.micStream);
  stopStreamTracks(meeting.systemStream);
  meeting.micStream = null;
  meeting.systemStream = null;
}

/** The last frame is asked for before the devices go, and arrives after: nobody waits to be unheard. */
export async function stopMeetingCapture(meeting: RunningMeeting): Promise<void> {
  const stopped = meeting.recorder?.stop();
  await Promise.resolve();
  releaseMeetingDevices(meeting);
  await stopped;
}

/** A device that never answers must not hold the start for ever, nor stay open when it does. */
async function openInTime(request: Promise<MediaStream>, operation: string): Promise<MediaStream> {
  try {
    const timeoutMs = MICROPHONE_ACQUISITION_TIMEOUT_MS;
    return await waitForPcmRecorderOperation(request, { timeoutMs, operation });
  } catch (error) {
    request.then(stopStreamTracks, () => {});
    throw error;
  }
}

/** The first request that the platform grants. */
export async function acquireMeetingMicStream(
  preset: MeetingDspPreset,
  deviceId = getQuickRecordingMicrophoneInputDeviceId(),
): Promise<OpenedDevice> {
  const { mediaDevices } = navigator;
  const supported = mediaDevices.getSupportedConstraints();
  let failure: unknown;
  for (const request of createMeetingMicConstraintAttempts(preset, supported, deviceId)) {
    try {
      const opening = mediaDevices.getUserMedia(request as MediaStreamConstraints);
      const stream = await openInTime(opening, "Opening the microphone");
      return { stream, requestedConstraints: request };
    } catch (error) {
      failure = error;
    }
  }
  throw failure;
}

function retainAudioTracksOnly(stream: MediaStream): MediaStream {
  for (const track of stream.getVideoTracks()) track.stop();
  if (stream.getAudioTracks().length > 0) return stream;
  stopStreamTracks(stream);
  throw new Error("System audio capture returned no audio track.");
}

/** Where the platform has no loopback of its own, the sound comes with a captured screen. */
async function captureScreenWithSound(): Promise<OpenedDevice> {
  const screens = await bridge().getDesktopSources({ types: ["screen"] });
  const isWholeScreen = ({ name }: { name: string }) =>
    /entire screen|screen 1|display/i.test(name);
  const screen = screens.find(isWholeScreen) ?? screens[0];
  if (!screen) throw new Error("No desktop capture source is available.");
  const source = { chromeMediaSource: "desktop", chromeMediaSourceId: screen.id };
  const requestedConstraints = {
    audio: { mandatory: { chromeMediaSource: "desktop" } },
    video: { mandatory: { ...source, maxWidth: 1, maxHeight: 1 } },
  };
  // The platform's own form of request; the standard knows no desktop sources.
  const request = navigator.mediaDevices.getUserMedia(requestedConstraints as object);
  return {
    stream: await openInTime(request, "Capturing the screen's sound"),
    requestedConstraints,
  };
}

export async function acquireMeetingSystemAudioStream(): Promise<OpenedDevice> {
  let opened: OpenedDevice;
  let method = "display-media-loopback";
  try {
    const request = navigator.mediaDevices.getDisplayMedia(LOOPBACK_REQUEST);
    const stream = await openInTime(request, "Capturing the system's sound");
    opened = { stream: retainAudioTracksOnly(stream), requestedConstraints: LOOPBACK_REQUEST };
  } catch (error) {
    const reason = errorMessage(error);
    console.warn("Display-media loopback unavailable; trying legacy desktop capture:", reason);
    opened = await captureScreenWithSound();
    retainAudioTracksOnly(opened.stream);
    method = "legacy-desktop";
  }
  console.info(`[meeting] System audio capture started via ${method}.`);
  return opened;
}
