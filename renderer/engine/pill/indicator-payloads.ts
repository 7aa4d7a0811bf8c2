import { DEFAULT_VALUE_LIMITS } from "../../../src/shared/ipc/value-limits.ts";
import type {
  IndicatorOverlayDetails,
  IndicatorRequest,
  IndicatorState,
  OverlayAppBadge,
  OverlayTransport,
} from "../../../src/shared/overlay/overlay-session.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";

const TRANSPORTS: readonly OverlayTransport[] = ["batch", "realtime", "request", "local-realtime"];

export interface IndicatorOptions {
  modeName?: string;
  transport?: string | null;
  copilotAvailable?: boolean;
  copilotUnavailableReason?: string;
  improveWritingEnabled?: boolean;
  liveTranscriptPreview?: string;
  liveTranscriptPreviewFinal?: boolean;
  request?: IndicatorRequest | null;
  latched?: boolean;
  refusal?: string;
  appBadge?: OverlayAppBadge | null;
  copilotOptions?: { includeScreenshot?: boolean; appBadge?: OverlayAppBadge | null };
}

export interface IndicatorStatus {
  statusText?: string;
  statusTooltip?: string;
}

type VoiceIndicatorState = IndicatorState & { text: string; overlay: IndicatorOverlayDetails };

function getOverlayMode(task: unknown): "copilot" | "transcription" {
  return task === "copilot" || task === "copilotChat" ? "copilot" : "transcription";
}

function getSharedDetails(options: IndicatorOptions): IndicatorOverlayDetails {
  return {
    transport: TRANSPORTS.find((transport) => transport === options.transport) ?? "",
    liveTranscriptPreview: options.liveTranscriptPreview ?? "",
    liveTranscriptPreviewFinal: options.liveTranscriptPreviewFinal === true,
    request: options.request ?? null,
  };
}

/** An icon too long for the channel would cost the whole state; without one the letter shows. */
function getAppBadge(badge: OverlayAppBadge | null | undefined): OverlayAppBadge | null {
  if (!badge) return null;
  const fits = badge.iconDataUrl.length <= DEFAULT_VALUE_LIMITS.maxStringLength;
  return fits ? badge : { ...badge, iconDataUrl: "" };
}

function getCopilotDetails({ copilotOptions = {} }: IndicatorOptions): IndicatorOverlayDetails {
  return {
    includeScreenshot: copilotOptions.includeScreenshot !== false,
    appBadge: getAppBadge(copilotOptions.appBadge),
  };
}

export function buildVoiceRecordingIndicatorPayload(
  options: IndicatorOptions & Pick<IndicatorStatus, "statusTooltip"> = {},
): VoiceIndicatorState {
  const mode = getOverlayMode(options.modeName);
  const copilotAvailable = (options.copilotAvailable ?? true) === true;
  const details: IndicatorOverlayDetails =
    mode === "copilot"
      ? { copilotAvailable: true, copilotUnavailableReason: "", ...getCopilotDetails(options) }
      : {
          copilotAvailable,
          copilotUnavailableReason: copilotAvailable
            ? ""
            : trimmed(options.copilotUnavailableReason),
          improveWritingEnabled: options.improveWritingEnabled === true,
          appBadge: getAppBadge(options.appBadge),
        };
  const statusTooltip = trimmed(options.statusTooltip);
  return {
    phase: "recording",
    mode,
    text: "Recording...",
    overlay: {
      ...getSharedDetails(options),
      ...details,
      latched: options.latched === true,
      ...(statusTooltip && { statusTooltip }),
      ...(options.refusal && { statusText: options.refusal }),
    },
  };
}

export function buildVoiceProcessingIndicatorPayload(
  options: Omit<IndicatorOptions, "latched" | "appBadge"> & IndicatorStatus = {},
): VoiceIndicatorState {
  const mode = getOverlayMode(options.modeName);
  const text = trimmed(options.statusText) || "Processing...";
  const details: IndicatorOverlayDetails =
    mode === "copilot"
      ? getCopilotDetails(options)
      : { improveWritingEnabled: options.improveWritingEnabled === true };
  return {
    phase: "processing",
    mode,
    text,
    overlay: {
      ...getSharedDetails(options),
      ...details,
      statusText: text,
      statusTooltip: trimmed(options.statusTooltip),
    },
  };
}

/** Already shows everything that the recording pill will show. */
export function buildVoiceStartingIndicatorPayload(
  options: IndicatorOptions & IndicatorStatus = {},
): VoiceIndicatorState {
  const recording = buildVoiceRecordingIndicatorPayload(options);
  const text = trimmed(options.statusText) || "Starting...";
  return {
    ...recording,
    phase: "starting",
    text,
    overlay: {
      ...recording.overlay,
      statusText: text,
      statusTooltip: trimmed(options.statusTooltip),
    },
  };
}
