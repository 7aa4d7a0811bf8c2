import type { EngineCommand, EngineCommands } from "../../src/shared/engine/engine-commands.ts";
import { normalizeMutableVoiceSessionTask } from "../../src/shared/engine/session-model.ts";
import type { VoiceSessionTask } from "../../src/shared/engine/voice-types.ts";
import { errorMessage } from "../../src/shared/errors/error-message.ts";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import type { EngineHotkeyHandler } from "./controls/hotkey-handler.ts";
import { keepRecordings } from "./controls/interruption.ts";
import { setOverlayImproveWritingEnabled, toggleRecording } from "./controls/runtime-actions.ts";
import {
  copyMeetingTranscript,
  setMeetingCaptureMode,
  setMeetingIdentifySpeakers,
  toggleMeeting,
} from "./meetings/meeting-commands.ts";
import { forgetMeetingDraft } from "./meetings/meeting-drafts.ts";
import { forgetSavedMeeting } from "./meetings/meeting-stop.ts";
import { forgetFailedMeeting, setMeetingSpeakerName } from "./meetings/meeting-view.ts";
import { processHistoryRetryRequest } from "./retry/history-retry.ts";
import {
  copyLastTranscription,
  setError,
  setLastTranscriptionRequestId,
  setLastTranscriptionText,
  setStatus,
} from "./state/dictation-panel.ts";
import { getWrittenRecordings, passToPanel } from "./state/runtime-state.ts";
import { normalizeTriggerContext } from "./state/trigger.ts";

/** A command that answers null may return anything that says nothing. */
type Handlers = {
  [Name in keyof EngineCommands]: (
    ...args: Parameters<EngineCommands[Name]>
  ) => ReturnType<EngineCommands[Name]> extends null
    ? void | Promise<void>
    : ReturnType<EngineCommands[Name]> | Promise<ReturnType<EngineCommands[Name]>>;
};

/** Behind this door the types hold. Nobody must be recorded because of a word that nobody knows. */
function checkTask(mode: unknown): VoiceSessionTask | null {
  if (mode === undefined || mode === null) return null;
  const task = normalizeMutableVoiceSessionTask(mode);
  if (!task) throw new Error("Unknown voice task.");
  return task;
}

function buildEngineCommandTable({ setOnboardingPractice }: EngineHotkeyHandler): Handlers {
  return {
    toggleRecording: (mode, trigger) =>
      toggleRecording(checkTask(mode), normalizeTriggerContext(trigger)),
    setOverlayImproveWritingEnabled: (enabled, trigger) =>
      setOverlayImproveWritingEnabled(Boolean(enabled), normalizeTriggerContext(trigger)),
    processHistoryRetry: processHistoryRetryRequest,
    setDictationStatus: (text, statusState) => setStatus(text, statusState),
    setDictationError: setError,
    setLastTranscription(text, requestId) {
      setLastTranscriptionText(text);
      setLastTranscriptionRequestId(requestId);
    },
    copyLastTranscription,
    openCopilotAnswer: (requestId) =>
      passToPanel(getWrittenRecordings().find((recording) => recording.requestId === requestId)),
    keepRecordings,
    toggleMeeting,
    setMeetingCaptureMode,
    setMeetingIdentifySpeakers: (enabled) => setMeetingIdentifySpeakers(Boolean(enabled)),
    setMeetingSpeakerName,
    copyMeetingTranscript,
    forgetSavedMeeting,
    forgetMeetingDraft,
    forgetFailedMeeting,
    setOnboardingPractice,
  };
}

/** Serves the commands of the views, each as soon as it arrives. */
export function serveEngineCommands(hotkeyHandler: EngineHotkeyHandler): void {
  // A map, so that a name such as "toString" is as unknown as any other.
  const commands = new Map<string, (...args: never[]) => unknown>(
    Object.entries(buildEngineCommandTable(hotkeyHandler)),
  );

  async function run({ name, args }: EngineCommand): Promise<unknown> {
    const handler = commands.get(name);
    if (!handler) throw new Error(`Unknown engine command '${name}'.`);
    return (await handler(...((Array.isArray(args) ? args : []) as never[]))) ?? null;
  }

  bridge().onEngineCommand(async (command) => {
    const { id } = command;
    try {
      bridge().sendEngineCommandResult({ id, ok: true, value: await run(command) });
    } catch (error) {
      bridge().sendEngineCommandResult({
        id,
        ok: false,
        error: errorMessage(error),
      });
    }
  });
}
