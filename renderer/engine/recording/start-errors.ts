import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type {
  OverlayToastAction,
  OverlayToastDestination,
} from "../../../src/shared/overlay/overlay-toast.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";

/** A voice start that failed before anything was captured. */
export class VoiceSessionStartupError extends Error {
  override name = "VoiceSessionStartupError";
  code: string;
  title: string;
  dedupeKey: string;
  /** The settings that help. */
  destination: OverlayToastDestination | null;

  constructor(
    message: string,
    {
      code = "voice_start_failed",
      title = "Recording unavailable",
      dedupeKey = "recording:startup_failed",
      destination = null,
    }: {
      code?: string;
      title?: string;
      dedupeKey?: string;
      destination?: OverlayToastDestination | null;
    } = {},
  ) {
    super(message?.trim?.() || "Recording failed to start.");
    this.destination = destination;
    this.code = code;
    this.title = title;
    this.dedupeKey = dedupeKey;
  }
}

interface VoiceSessionStartupFailure {
  message: string;
  code: string;
  title: string;
  dedupeKey: string;
  destination?: OverlayToastDestination;
  action?: OverlayToastAction;
  diagnosticText?: string;
}

const SETTINGS_DESTINATION: OverlayToastDestination = Object.freeze({
  kind: "settings",
  section: "app",
});
const SETTINGS_ACTION: OverlayToastAction = Object.freeze({
  kind: "open_settings",
  label: "Settings",
});

const SYSTEM = bridge()?.platform === "win32" ? "Windows" : "System";

const MICROPHONE_HINTS =
  /microphone|audio context|audio input|audio source|getusermedia|media stream|notallowederror|notreadableerror|trackstarterror/;

const OTHER_MICROPHONE_FAILURE = {
  code: "microphone_access_failed",
  title: "Couldn't access microphone",
  message: "Check your microphone connection and settings, then try again.",
};

/** The first row whose words occur wins. */
const MICROPHONE_FAILURES = [
  {
    words:
      /notallowederror|permission denied|permission dismissed|permission blocked|microphone permission/,
    code: "microphone_permission_denied",
    title: "Microphone permission needed",
    message: `Allow Tovrin to use your microphone in ${SYSTEM} Settings, then try again.`,
  },
  {
    words: /microphone_acquisition_timeout|did not become ready|timed? out|timeout/,
    code: "microphone_start_timeout",
    title: "Microphone is taking too long",
    message: "Tovrin couldn't start the microphone. Check the selected input and try again.",
  },
  {
    // A chosen microphone that is not plugged in fails as "overconstrained".
    words: /notfounderror|overconstrainederror|devices? not found|no microphone|no audio input/,
    code: "microphone_not_found",
    title: "No microphone found",
    message: "Connect a microphone or choose another input in Tovrin settings, then try again.",
  },
  {
    words:
      /could not start audio source|notreadableerror|trackstarterror|audio context did not resume|source unavailable/,
    code: "microphone_source_unavailable",
    title: "Microphone unavailable",
    message: "Close other apps using it or restart Tovrin, then try again.",
  },
];

export function createRecordingStartCanceledError(): VoiceSessionStartupError {
  return new VoiceSessionStartupError("Recording start was canceled.", {
    code: "recording_start_canceled",
    title: "Recording canceled",
    dedupeKey: "recording:start_canceled",
  });
}

function readField(error: unknown, field: "message" | "code"): string {
  return trimmed((error as Record<string, unknown> | null | undefined)?.[field]);
}

/** What one toast says about any failed start. Microphone problems lead to the settings. */
export function normalizeVoiceSessionStartupError(error: unknown): VoiceSessionStartupFailure {
  const detail = readField(error, "message") || String(error || "Unknown startup error");
  const examined = `${readField(error, "code")} ${detail}`.toLowerCase();
  if (MICROPHONE_HINTS.test(examined)) {
    const { code, title, message } =
      MICROPHONE_FAILURES.find(({ words }) => words.test(examined)) ?? OTHER_MICROPHONE_FAILURE;
    return {
      message,
      code,
      title,
      dedupeKey: `recording:${code}`,
      destination: SETTINGS_DESTINATION,
      action: SETTINGS_ACTION,
      diagnosticText: `Error code: ${code}\nTechnical message: ${detail}`,
    };
  }
  if (error instanceof VoiceSessionStartupError) {
    const { message, code, title, dedupeKey, destination } = error;
    const help = destination && { destination, action: SETTINGS_ACTION };
    return { message, code, title, dedupeKey, ...help };
  }
  return {
    message: `Recording failed to start: ${detail}`,
    code: "voice_start_failed",
    title: "Recording unavailable",
    dedupeKey: "recording:startup_failed",
  };
}
