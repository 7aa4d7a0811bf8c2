/*
 * Starts a voice session: registers it in the session store, picks the local or the cloud
 * recorder, waits for that recorder to start and then writes its details back to the store. The
 * coordinator owns the store side, the transport controller the choice of route and recorder.
 * Because the start is awaited, the session can be cancelled or replaced meanwhile, so the
 * coordinator compares session ids before it touches the store again. One request id ties together
 * the recorder, the cloud session and the descriptor.
 */
import type { ExecutionSession } from "../../../src/shared/cloud/protocol.ts";
import {
  createVoiceSessionDescriptor,
  normalizeVoiceSessionTransport,
  type VoiceSessionDescriptor,
  type VoiceSessionView,
} from "../../../src/shared/engine/session-model.ts";
import type {
  TriggerContext,
  VoiceExecutionTask,
  VoiceSessionTask,
} from "../../../src/shared/engine/voice-types.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import {
  isReadyVoiceStartPlan,
  type VoiceStartPlan,
} from "../../../src/shared/voice-capability/voice-start.ts";
import { isCopilotTask } from "../state/recording-session.ts";
import { getTranscriptionRoutingMode } from "../state/routing.ts";
import { type EngineRuntimeState, state } from "../state/runtime-state.ts";
import type { PreparedVoiceSessionPool } from "./prepared-session-pool.ts";
import { createVoiceRequestId } from "./request-id.ts";
import {
  beginVoiceSession,
  cancelVoiceSession,
  getActiveVoiceSession,
  markVoiceSessionStopping,
  switchActiveVoiceSessionTask,
  updateVoiceSession,
} from "./session-store.ts";

interface VoiceSessionStartOptions {
  task?: VoiceSessionTask;
  triggerContext?: TriggerContext | null;
  startPlan?: VoiceStartPlan | null;
  signal?: AbortSignal;
}

interface LocalRecordingStart {
  requestId: string;
}

/**
 * The session comes as a promise, so the recorder can be started while the cloud session is still
 * being created. A rejection reaches whoever awaits it.
 */
export interface CloudRecordingStart extends LocalRecordingStart {
  preparedSessionPromise: Promise<ExecutionSession>;
}

interface ExecutionSessionOptions {
  task: VoiceExecutionTask;
  traceId: string;
  signal?: AbortSignal;
}

type CreateExecutionSession = (options: ExecutionSessionOptions) => Promise<ExecutionSession>;

type RouteState = Pick<EngineRuntimeState, "authState" | "config">;

/** A question for the chat travels as a transcription. */
export function getExecutionTaskForVoiceTask(task: VoiceSessionTask): VoiceExecutionTask {
  return task === "copilotChat" ? "transcription" : task;
}

/** A start plan decides alone; without one the account and the settings do. */
export function shouldUseCloudVoiceTransport(
  task: VoiceSessionTask,
  runtimeState: RouteState,
  startPlan: VoiceStartPlan | null = null,
): boolean {
  const feature = isCopilotTask(task) ? "copilot" : "dictation";
  if (startPlan) {
    // A plan that is not ready, or was made for the other feature, throws instead of falling back
    // to the settings. For example, task "copilotChat" needs feature "copilot", so a ready plan
    // for "dictation" ends here.
    if (!isReadyVoiceStartPlan(startPlan) || startPlan.feature !== feature) {
      throw new Error("Voice start plan is invalid.");
    }
    return startPlan.route === "cloud";
  }
  // Without a plan, missing cloud access means local for both features. This must come before the
  // next line, which sends copilot tasks to the cloud without looking at the routing setting.
  if (!runtimeState.authState.entitlements.cloudAccess) return false;
  return feature === "copilot" || getTranscriptionRoutingMode(null, runtimeState) === "cloud";
}

type VoiceSessionTransportController = ReturnType<typeof createVoiceSessionTransportController>;

/** Chooses between the local recorder and the cloud, and starts the one it chose. */
export function createVoiceSessionTransportController({
  startLocalRecording,
  startCloudRecording,
  createExecutionSession,
  preparedSessionPool,
  runtimeState = state,
}: {
  startLocalRecording: (start: LocalRecordingStart) => Promise<unknown>;
  startCloudRecording: (start: CloudRecordingStart) => Promise<unknown>;
  createExecutionSession: CreateExecutionSession;
  preparedSessionPool: Pick<PreparedVoiceSessionPool, "take">;
  runtimeState?: RouteState & Pick<EngineRuntimeState, "activeRecordingTransport">;
}) {
  function requestSession(
    task: VoiceExecutionTask,
    requestId: string,
    signal: AbortSignal | undefined,
  ): Promise<ExecutionSession> {
    // The request id doubles as the trace id. The signal key is left out when there is no signal,
    // rather than passed as undefined.
    const session = createExecutionSession({
      task,
      traceId: requestId,
      ...(signal ? { signal } : {}),
    });
    // The recorder may fail before it ever looks at the session.
    session.catch((error: unknown) => {
      console.warn("Cloud execution session creation failed in background:", errorMessage(error));
    });
    // Hands back the original promise, not the one made by catch. The handler above only keeps an
    // early rejection from counting as unhandled; the recorder still sees the failure when it
    // awaits the session.
    return session;
  }

  return {
    shouldUseCloudTransport: (task: VoiceSessionTask) =>
      shouldUseCloudVoiceTransport(task, runtimeState),

    /** Settles once audio is being captured. */
    async startSession({
      task,
      triggerContext,
      options,
    }: {
      task: VoiceSessionTask;
      triggerContext: TriggerContext | null;
      options: VoiceSessionStartOptions;
    }): Promise<VoiceSessionDescriptor> {
      const isCloud = shouldUseCloudVoiceTransport(task, runtimeState, options.startPlan);
      const executionTask = getExecutionTaskForVoiceTask(task);
      // A local start takes nothing from the pool, so a prepared session stays there for a later
      // cloud start. The pool is asked with the execution task, which makes "copilotChat" and
      // "transcription" share the same kind of session.
      const lease = isCloud ? preparedSessionPool.take(executionTask) : null;
      // The service binds a prepared session to the id it was made for.
      const requestId = lease?.requestId ?? createVoiceRequestId();
      const descriptor = createVoiceSessionDescriptor({
        task,
        triggerContext,
        transport: isCloud ? "request" : "local",
        requestId,
      });
      if (!isCloud) {
        await startLocalRecording({ requestId });
        return { ...descriptor, status: "recording" };
      }
      // A new session is requested only when the pool had no lease, and only that new request is
      // given the caller's abort signal.
      await startCloudRecording({
        requestId,
        preparedSessionPromise:
          lease?.sessionPromise ?? requestSession(executionTask, requestId, options.signal),
      });
      // The active transport is read after the recorder's start has resolved, so it replaces the
      // "request" that the descriptor was built with.
      return {
        ...descriptor,
        transport: normalizeVoiceSessionTransport(runtimeState.activeRecordingTransport, "request"),
        status: "recording",
      };
    },
  };
}

export function createVoiceSessionCoordinator({
  transportController,
}: {
  transportController: Pick<VoiceSessionTransportController, "startSession">;
}) {
  return {
    /** Null when a cancel ended the session while its recorder was still starting. */
    async startSession(options: VoiceSessionStartOptions = {}): Promise<VoiceSessionView | null> {
      const task = options.task ?? state.currentMode;
      const triggerContext = options.triggerContext ?? null;
      // The session is registered before the first await, so a cancel can find it while the
      // recorder is still starting. Its transport stays empty until the route is known.
      const { sessionId } = beginVoiceSession({ task, triggerContext, transport: "" });
      // Compares ids instead of testing for null: after a cancel another session may already be
      // active, and updating that one with this descriptor would mix two recordings.
      const isOvertaken = () => getActiveVoiceSession()?.sessionId !== sessionId;
      try {
        const descriptor = await transportController.startSession({
          task,
          triggerContext,
          options,
        });
        if (isOvertaken()) return null;
        return updateVoiceSession({ ...descriptor, task, status: "recording" });
      } catch (error) {
        // A failure of a start that was already overtaken gives null, like a late success.
        // Otherwise the error goes to the caller with the session still active, so ending it is
        // the caller's task.
        if (isOvertaken()) return null;
        throw error;
      }
    },
    switchTask: switchActiveVoiceSessionTask,
    markStopping: markVoiceSessionStopping,
    cancelSession: cancelVoiceSession,
  };
}
