import { isHistoryKept } from "../../../src/shared/cloud/account.ts";
import { getRuntimeField } from "../../../src/shared/engine/runtime-adapter.ts";
import type {
  RuntimeToastRequest,
  VoiceSessionTask,
} from "../../../src/shared/engine/voice-types.ts";
import {
  getUserFacingError,
  type UserFacingError,
} from "../../../src/shared/errors/user-facing-error.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type {
  OverlayToastAction,
  OverlayToastDestination,
} from "../../../src/shared/overlay/overlay-toast.ts";
import type { ProcessingRoute } from "../../../src/shared/settings/app-config.ts";
import { isForThisComputerOnly } from "../state/stays-on-this-computer.ts";

const DEFAULT_COOLDOWN_MS = 10_000;

/** When each key may show again, on a clock that nobody sets. */
const deadlines = new Map<string, number>();

function isHeldBack(dedupeKey: string, cooldownMs: number): boolean {
  if (!dedupeKey) return false;
  const now = performance.now();
  if (now < (deadlines.get(dedupeKey) ?? 0)) return true;
  const cooldown = Number(cooldownMs);
  deadlines.set(
    dedupeKey,
    now + (Number.isFinite(cooldown) ? Math.max(0, Math.round(cooldown)) : DEFAULT_COOLDOWN_MS),
  );
  return false;
}

/** Whether the toast was sent; the controller shows it once no indicator is in the way. */
export function showRuntimeToast({
  dedupeKey = "",
  cooldownMs = DEFAULT_COOLDOWN_MS,
  ...toast
}: RuntimeToastRequest): boolean {
  const message = toast.message?.trim() ?? "";
  if (!message || isHeldBack(dedupeKey.trim(), cooldownMs)) return false;
  if (!bridge().showDesktopNotification) return false;
  const title = toast.title?.trim() || "Tovrin";
  bridge()
    .showDesktopNotification({ variant: "error", ...toast, title, message })
    .catch(() => {});
  return true;
}

interface RetriedRequest {
  requestId: string;
  /** Where it was to be understood. */
  route: ProcessingRoute;
  task: VoiceSessionTask;
}

interface FailureToastOptions extends Partial<RetriedRequest> {
  /** Names the operation for the choice of words; it is not the toast's title. */
  title?: string;
  dedupeKey?: string;
  cooldownMs?: number;
  /** Where another try can't help, whatever the kind of failure. */
  retryable?: false;
}

const DESTINATION_OF_RECOVERY: Record<string, OverlayToastDestination> = {
  "open-account": { kind: "settings", section: "account" },
  "open-settings": { kind: "settings", section: "app" },
  "open-dictation-settings": { kind: "settings", section: "transcription" },
  "open-meeting-settings": { kind: "settings", section: "meeting" },
};

/** The settings that help against it. */
export const getDestination = ({ recoveryAction }: UserFacingError) =>
  DESTINATION_OF_RECOVERY[recoveryAction?.kind ?? ""] ?? null;

/**
 * Another try starts from the recording in the history: where none is kept, it could only fail. And
 * a question for the chat can't be asked from there.
 */
export function getRetryAction({
  requestId,
  route,
  task,
}: RetriedRequest): OverlayToastAction | null {
  const hasHistory = isHistoryKept(getRuntimeField("authState"));
  const isKept = hasHistory && getRuntimeField("config")?.app?.privacy?.persistAudio !== false;
  if (!requestId || !isKept || isForThisComputerOnly(route) || task === "copilotChat") return null;
  return { kind: "retry", label: "Retry", requestId };
}

export function showRuntimeFailureToast(
  error: unknown,
  {
    title = "Action failed",
    dedupeKey = "",
    cooldownMs = DEFAULT_COOLDOWN_MS,
    retryable,
    requestId = "",
    route = "cloud",
    task = "transcription",
  }: FailureToastOptions = {},
): boolean {
  const failure = getUserFacingError(error, { operation: title, requestId });
  const isRetryable = failure.recoveryAction?.kind === "retry" && retryable !== false;
  return showRuntimeToast({
    title: failure.title,
    message: failure.message,
    variant: "error",
    durationMs: 4500,
    destination: getDestination(failure),
    action: isRetryable ? getRetryAction({ requestId: requestId.trim(), route, task }) : null,
    diagnosticText: failure.diagnosticText,
    comesBackUntilRead: requestId !== "",
    dedupeKey,
    cooldownMs,
  });
}
