/*
 * Weighs a start request against a snapshot of account, routes, permissions and models, and gives
 * either a ready plan or a single blocker. Both come in as unknown values, so guards check their
 * shape before a field is used. Then small finders run in a fixed order, each giving a blocker or
 * null, and the first blocker ends the search. A finished plan can be tested again later by the
 * same mode rules, but without a snapshot: that test says nothing about whether the account or the
 * permissions have changed since.
 */
import { isRecord } from "../value-kinds.ts";

/**
 * The types below are derived from these lists, and the guards compare with the same lists at run
 * time. A word added here is therefore accepted by both.
 */
const VOICE_INTENTS = ["transcribe", "rewrite", "ask"] as const;
const VOICE_PRESENTATIONS = ["paste-only", "panel-only", "model-selected"] as const;
const VOICE_FEATURES = ["dictation", "copilot", "meeting"] as const;
const VOICE_ROUTES = ["local", "cloud"] as const;
const VOICE_ROUTE_POLICIES = ["configured", "cloud-required"] as const;
export const PERMISSION_STATES = ["granted", "denied", "unknown", "unsupported"] as const;
const MODEL_STATES = ["ready", "missing", "downloading", "failed", "unknown"] as const;
const CAPTURE_MODES = ["microphone", "both"] as const;

type VoiceIntent = (typeof VOICE_INTENTS)[number];
type VoicePresentation = (typeof VOICE_PRESENTATIONS)[number];
type VoiceFeature = (typeof VOICE_FEATURES)[number];
type VoiceRoute = (typeof VOICE_ROUTES)[number];
type VoiceRoutePolicy = (typeof VOICE_ROUTE_POLICIES)[number];
export type PermissionState = (typeof PERMISSION_STATES)[number];
export type ModelState = (typeof MODEL_STATES)[number];
type VoiceCaptureMode = (typeof CAPTURE_MODES)[number];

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

interface VoiceStartBlocker {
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

interface ReadyVoiceStartPlan {
  ready: true;
  feature: VoiceFeature;
  intent: VoiceIntent;
  presentation: VoicePresentation;
  route: VoiceRoute;
  captureMode: VoiceCaptureMode;
}

export type VoiceStartPlan = ReadyVoiceStartPlan | { ready: false; blocker: VoiceStartBlocker };

/**
 * Decides whether a practice start may go ahead, and over which route, or names the one thing that
 * stands in its way. The order of the checks is the order in which the user can act on them.
 */
export function planVoiceStart(snapshot: unknown, request: unknown): VoiceStartPlan {
  // The snapshot is checked before the request, so when both are malformed, the answer is to
  // retry.
  if (!isVoiceCapabilitySnapshot(snapshot)) {
    return blocked("capability-unknown", "Voice capability is unavailable.", "retry");
  }
  if (!isVoiceStartRequest(request)) {
    return blocked("settings-required", "Choose a valid voice mode in Settings.", "open-settings");
  }
  const { feature, intent, presentation, routePolicy, captureMode = "microphone" } = request;
  // Copilot has no route of its own: like dictation, it follows the one for transcription.
  const configuredRoute =
    feature === "meeting" ? snapshot.routes.meeting : snapshot.routes.transcription;
  // The policy can only move a start to the cloud, never to the local route. With local routes and
  // "cloud-required", the account needs cloud access and the local models don't matter.
  const route = routePolicy === "cloud-required" ? "cloud" : configuredRoute;
  // `??` calls the next finder only if those before it gave null. The account check needs the
  // final route, not the configured one, so the route must be settled by now.
  const blocker =
    findModeBlocker(request) ??
    findAccountBlocker(snapshot.auth, feature, route) ??
    findPermissionBlocker(snapshot.permissions) ??
    (route === "local" ? findModelBlocker(snapshot.models, request) : null);
  return blocker ?? { ready: true, feature, intent, presentation, route, captureMode };
}

/**
 * One bad field refuses the whole snapshot. Fields that are not asked for here are ignored.
 */
export function isVoiceCapabilitySnapshot(value: unknown): value is VoiceCapabilitySnapshot {
  if (!isRecord(value)) return false;
  const { revision, updatedAtMs, auth, routes, models, permissions } = value;
  return (
    Number.isInteger(revision) &&
    Number(revision) >= 0 &&
    Number.isFinite(updatedAtMs) &&
    hasFields(auth, AUTH_FIELDS, (field) => typeof field === "boolean") &&
    hasFields(routes, ["transcription", "meeting"], (route) => isOneOf(VOICE_ROUTES, route)) &&
    hasFields(models, ["transcription", "cleanup", "meeting"], (s) => isOneOf(MODEL_STATES, s)) &&
    hasFields(permissions, PERMISSION_FIELDS, (state) => isOneOf(PERMISSION_STATES, state))
  );
}

/** For plans that arrive with a start: they come from another page. */
export function isReadyVoiceStartPlan(value: unknown): value is ReadyVoiceStartPlan {
  // The mode words must be checked before `findModeBlocker`, which looks only for forbidden
  // combinations and would let an unknown feature pass.
  return (
    isRecord(value) &&
    value.ready === true &&
    isOneOf(VOICE_ROUTES, value.route) &&
    isOneOf(CAPTURE_MODES, value.captureMode) &&
    isVoiceMode(value) &&
    findModeBlocker(value) === null
  );
}

/**
 * Only the names listed here are checked. A field that is added to the snapshot's `auth` type must
 * be added here too, or the guard would vouch for it unseen.
 */
const AUTH_FIELDS = [
  "authenticated",
  "cloudAccess",
  "copilotAccess",
  "meetingAccess",
  "meetingCloudAccess",
];
const PERMISSION_FIELDS = ["microphone", "accessibility", "inputMonitoring"];

type BlockedVoiceStartPlan = Extract<VoiceStartPlan, { ready: false }>;
type VoiceMode = Pick<VoiceStartRequest, "feature" | "intent" | "presentation">;

/**
 * Needs no more than the three mode fields, so that it can judge a request as well as a finished
 * plan. Copilot is free to combine all intents and presentations.
 */
function findModeBlocker({
  feature,
  intent,
  presentation,
}: VoiceMode): BlockedVoiceStartPlan | null {
  if (feature === "meeting" && (intent !== "transcribe" || presentation !== "paste-only")) {
    return blocked(
      "settings-required",
      "Meetings only support transcript capture.",
      "open-settings",
    );
  }
  if (feature === "dictation" && intent === "ask") {
    return blocked(
      "settings-required",
      "Dictation cannot use the Copilot intent.",
      "open-settings",
    );
  }
  return null;
}

/**
 * Being signed in comes first, then the feature, then the cloud. A signed-out account without
 * Copilot access is thus asked to sign in, rather than told that Copilot is not enabled.
 */
function findAccountBlocker(
  auth: VoiceCapabilitySnapshot["auth"],
  feature: VoiceFeature,
  route: VoiceRoute,
): BlockedVoiceStartPlan | null {
  if (!auth.authenticated) {
    return blocked("sign-in-required", "Sign in to use voice features.", "sign-in");
  }
  if (feature === "copilot" && !auth.copilotAccess) {
    return blocked(
      "feature-not-entitled",
      "Copilot is not enabled for this account.",
      "open-settings",
    );
  }
  if (feature === "meeting" && !auth.meetingAccess) {
    return blocked(
      "feature-not-entitled",
      "Meetings are not enabled for this account.",
      "open-settings",
    );
  }
  // Meetings have a cloud right of their own: with `cloudAccess` false and `meetingCloudAccess`
  // true, a meeting may still use the cloud. On the local route neither is needed.
  const mayUseCloud = feature === "meeting" ? auth.meetingCloudAccess : auth.cloudAccess;
  if (route === "cloud" && !mayUseCloud) {
    return blocked(
      "cloud-not-entitled",
      "Cloud processing is not enabled for this account.",
      "open-settings",
    );
  }
  return null;
}

/**
 * "granted" and "unsupported" both pass, since only "unknown" and "denied" are looked for. The
 * microphone is settled before the two input permissions.
 */
function findPermissionBlocker({
  microphone,
  accessibility,
  inputMonitoring,
}: VoiceCapabilitySnapshot["permissions"]): BlockedVoiceStartPlan | null {
  if (microphone === "unknown") {
    return blocked(
      "capability-unknown",
      "Microphone permission is still being determined.",
      "retry",
    );
  }
  if (microphone === "denied") {
    return blocked(
      "microphone-permission",
      "Allow microphone access before starting.",
      "request-permission",
    );
  }
  // Must stand before the checks for "denied": while one of the two is unknown, a denial of the
  // other is not reported yet.
  if (accessibility === "unknown" || inputMonitoring === "unknown") {
    return blocked("capability-unknown", "Input permissions are still being determined.", "retry");
  }
  if (accessibility === "denied") {
    return blocked(
      "accessibility-permission",
      "Allow Accessibility access before using a global voice shortcut.",
      "request-permission",
    );
  }
  if (inputMonitoring === "denied") {
    return blocked(
      "input-monitoring-permission",
      "Allow Input Monitoring before using a global voice shortcut.",
      "request-permission",
    );
  }
  return null;
}

/**
 * Speech needs its model for each feature. The cleanup model counts for "rewrite" alone, so
 * Copilot with "ask" starts without it. A meeting never gets to that check with "rewrite", as the
 * mode rules turned it down earlier.
 */
function findModelBlocker(
  models: VoiceCapabilitySnapshot["models"],
  { feature, intent }: VoiceMode,
): BlockedVoiceStartPlan | null {
  if (models.transcription !== "ready") {
    return modelBlocker(models.transcription, "transcription-model");
  }
  if (intent === "rewrite" && models.cleanup !== "ready") {
    return modelBlocker(models.cleanup, "cleanup-model");
  }
  if (feature === "meeting" && models.meeting !== "ready") {
    return modelBlocker(models.meeting, "meeting-model");
  }
  return null;
}

/**
 * Expects a state other than "ready". Both "missing" and "failed" end at the last line, so a
 * failed download is offered again. An unknown state drops `code`, as it can't be said yet that
 * this model is what is lacking.
 */
function modelBlocker(state: ModelState, code: VoiceStartBlocker["code"]): BlockedVoiceStartPlan {
  if (state === "unknown") {
    return blocked("capability-unknown", "Voice capability is still being determined.", "retry");
  }
  if (state === "downloading") {
    return blocked(code, "The required local model is still downloading.", "retry");
  }
  return blocked(code, "Download the required local model before starting.", "download-model");
}

function blocked(
  code: VoiceStartBlocker["code"],
  message: string,
  action: VoiceStartBlocker["action"],
): BlockedVoiceStartPlan {
  return { ready: false, blocker: { code, message, action } };
}

function isVoiceStartRequest(value: unknown): value is VoiceStartRequest {
  return isRecord(value) && isVoiceMode(value) && isOneOf(VOICE_ROUTE_POLICIES, value.routePolicy);
}

/**
 * Looks at each word by itself. Whether the three go together is for `findModeBlocker` to say.
 */
function isVoiceMode(value: Record<string, unknown>): value is Record<string, unknown> & VoiceMode {
  return (
    isOneOf(VOICE_FEATURES, value.feature) &&
    isOneOf(VOICE_INTENTS, value.intent) &&
    isOneOf(VOICE_PRESENTATIONS, value.presentation)
  );
}

function isOneOf(list: readonly string[], value: unknown): boolean {
  return typeof value === "string" && list.includes(value);
}

/**
 * A missing field reaches `accepts` as undefined, which the checks passed in here refuse.
 */
function hasFields(
  value: unknown,
  fields: readonly string[],
  accepts: (field: unknown) => boolean,
): boolean {
  return isRecord(value) && fields.every((field) => accepts(value[field]));
}
