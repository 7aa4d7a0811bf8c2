import type { ExecutionSession } from "../../../src/shared/cloud/protocol.ts";
import {
  createVoiceSessionDescriptor,
  normalizeVoiceSessionTransport,
  type VoiceSessionDescriptor,
  type VoiceSessionView,
} from "../../../src/shared/engine/session-model.ts";
import { getTranscriptionRoutingMode } from "../../../src/shared/engine/transcription-routing.ts";
import type {
  VoiceExecutionTask,
  VoiceSessionTask,
} from "../../../src/shared/engine/voice-types.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import {
  isReadyVoiceStartPlan,
  type VoiceStartPlan,
} from "../../../src/shared/voice-capability/voice-start.ts";
import type { PreparedVoiceSessionPool } from "../cloud/prepared-session-pool.ts";
import { createVoiceRequestId } from "../session/request-id.ts";
import {
  beginVoiceSession,
  cancelVoiceSession,
  getActiveVoiceSession,
  letGoOfVoiceSession,
  markVoiceSessionStopping,
  switchActiveVoiceSessionTask,
  updateVoiceSession,
} from "../session/session-store.ts";
import { type EngineRuntimeState, state } from "../state/runtime-state.ts";
import { getExecutionTaskForVoiceTask, isCopilotTask } from "../state/task.ts";
import type { VoiceRecording } from "../state/voice-recording.ts";

interface VoiceSessionStartOptions {
  recording: VoiceRecording;
  startPlan?: VoiceStartPlan | null;
}

export interface CloudRecordingStart {
  recording: VoiceRecording;
  preparedSessionPromise: Promise<ExecutionSession>;
}

interface ExecutionSessionOptions {
  task: VoiceExecutionTask;
  traceId: string;
  signal?: AbortSignal;
}

type CreateExecutionSession = (options: ExecutionSessionOptions) => Promise<ExecutionSession>;

type RouteState = Pick<EngineRuntimeState, "authState" | "config">;

/** A start plan decides alone; without one the account and the settings do. */
export function shouldUseCloudVoiceTransport(
  task: VoiceSessionTask,
  runtimeState: RouteState,
  startPlan: VoiceStartPlan | null = null,
): boolean {
  const feature = isCopilotTask(task) ? "copilot" : "dictation";
  if (startPlan) {
    if (!isReadyVoiceStartPlan(startPlan) || startPlan.feature !== feature) {
      throw new Error("Voice start plan is invalid.");
    }
    return startPlan.route === "cloud";
  }
  if (!runtimeState.authState.entitlements.cloudAccess) return false;
  return feature === "copilot" || getTranscriptionRoutingMode(runtimeState) === "cloud";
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
  startLocalRecording: (recording: VoiceRecording) => Promise<unknown>;
  startCloudRecording: (start: CloudRecordingStart) => Promise<unknown>;
  createExecutionSession: CreateExecutionSession;
  preparedSessionPool: Pick<PreparedVoiceSessionPool, "take">;
  runtimeState?: RouteState;
}) {
  function requestSession(
    task: VoiceExecutionTask,
    { requestId, signal }: VoiceRecording,
  ): Promise<ExecutionSession> {
    const session = createExecutionSession({ task, traceId: requestId, signal });
    // The recorder may fail before it ever looks at the session.
    session.catch((error: unknown) => {
      console.warn("Cloud execution session creation failed in background:", errorMessage(error));
    });
    return session;
  }

  return {
    shouldUseCloudTransport: (task: VoiceSessionTask) =>
      shouldUseCloudVoiceTransport(task, runtimeState),

    /** Decides where the words are understood. Settles once audio is being captured. */
    async startSession({
      recording,
      startPlan,
    }: VoiceSessionStartOptions): Promise<VoiceSessionDescriptor> {
      const { modeAtStart: task, trigger: triggerContext } = recording;
      const isCloud = shouldUseCloudVoiceTransport(task, runtimeState, startPlan);
      recording.route = isCloud ? "cloud" : "local";
      const executionTask = getExecutionTaskForVoiceTask(task);
      const lease = isCloud ? preparedSessionPool.take(executionTask) : null;
      // The service binds a prepared session to the id it was made for.
      recording.requestId = lease?.requestId ?? createVoiceRequestId();
      const descriptor = createVoiceSessionDescriptor({
        task,
        triggerContext,
        transport: isCloud ? "request" : "local",
        requestId: recording.requestId,
      });
      if (!isCloud) {
        await startLocalRecording(recording);
        return { ...descriptor, status: "recording" };
      }
      await startCloudRecording({
        recording,
        preparedSessionPromise: lease?.sessionPromise ?? requestSession(executionTask, recording),
      });
      return {
        ...descriptor,
        transport: normalizeVoiceSessionTransport(recording.activeRecordingTransport, "request"),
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
    async startSession(options: VoiceSessionStartOptions): Promise<VoiceSessionView | null> {
      const { recording } = options;
      const { modeAtStart: task, trigger: triggerContext } = recording;
      const { sessionId } = beginVoiceSession({ task, triggerContext, transport: "" });
      recording.sessionId = sessionId;
      const isOvertaken = () => getActiveVoiceSession()?.sessionId !== sessionId;
      try {
        const descriptor = await transportController.startSession(options);
        if (isOvertaken()) return null;
        return updateVoiceSession({ ...descriptor, task, status: "recording" });
      } catch (error) {
        if (isOvertaken()) return null;
        throw error;
      }
    },
    switchTask: switchActiveVoiceSessionTask,
    markStopping: markVoiceSessionStopping,
    cancelSession: (reason: string) => cancelVoiceSession(reason),
    letGoOfSession: letGoOfVoiceSession,
  };
}
