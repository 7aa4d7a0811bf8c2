export const VOICE_INTENTS = ["transcribe", "rewrite", "ask"] as const;
export const VOICE_PRESENTATIONS = ["paste-only", "panel-only", "model-selected"] as const;
export const VOICE_FEATURES = ["dictation", "copilot", "meeting"] as const;
export const VOICE_ROUTES = ["local", "cloud"] as const;
export const VOICE_ROUTE_POLICIES = ["configured", "cloud-required"] as const;
export const PERMISSION_STATES = ["granted", "denied", "unknown", "unsupported"] as const;
const MODEL_STATES = ["ready", "missing", "downloading", "failed", "unknown"] as const;
const CAPTURE_MODES = ["microphone", "both"] as const;

export type VoiceIntent = (typeof VOICE_INTENTS)[number];
export type VoicePresentation = (typeof VOICE_PRESENTATIONS)[number];
export type VoiceFeature = (typeof VOICE_FEATURES)[number];
export type VoiceRoute = (typeof VOICE_ROUTES)[number];
export type VoiceRoutePolicy = (typeof VOICE_ROUTE_POLICIES)[number];
export type PermissionState = (typeof PERMISSION_STATES)[number];
export type ModelState = (typeof MODEL_STATES)[number];
export type VoiceCaptureMode = (typeof CAPTURE_MODES)[number];

/** What the account, the settings, the installed models and the platform allow at one moment. */
export interface VoiceCapabilitySnapshot {
  readonly revision: number;
  readonly updatedAtMs: number;
  readonly auth: {
    readonly authenticated: boolean;
    readonly cloudAccess: boolean;
    readonly copilotAccess: boolean;
    readonly meetingAccess: boolean;
    readonly meetingCloudAccess: boolean;
  };
  readonly routes: { readonly transcription: VoiceRoute; readonly meeting: VoiceRoute };
  readonly models: {
    readonly transcription: ModelState;
    readonly cleanup: ModelState;
    readonly meeting: ModelState;
  };
  readonly permissions: {
    readonly microphone: PermissionState;
    readonly accessibility: PermissionState;
    readonly inputMonitoring: PermissionState;
  };
}

export interface VoiceStartRequest {
  feature: VoiceFeature;
  intent: VoiceIntent;
  presentation: VoicePresentation;
  routePolicy: VoiceRoutePolicy;
  captureMode?: VoiceCaptureMode;
}

export interface VoiceStartBlocker {
  code:
    | "capability-unknown"
    | "settings-required"
    | "sign-in-required"
    | "feature-not-entitled"
    | "cloud-not-entitled"
    | "microphone-permission"
    | "accessibility-permission"
    | "input-monitoring-permission"
    | "transcription-model"
    | "cleanup-model"
    | "meeting-model";
  message: string;
  action: "retry" | "open-settings" | "sign-in" | "request-permission" | "download-model";
}

export interface ReadyVoiceStartPlan {
  ready: true;
  feature: VoiceFeature;
  intent: VoiceIntent;
  presentation: VoicePresentation;
  route: VoiceRoute;
  captureMode: VoiceCaptureMode;
}

export type VoiceStartPlan = ReadyVoiceStartPlan | { ready: false; blocker: VoiceStartBlocker };
