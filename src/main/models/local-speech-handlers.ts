import { errorMessage } from "../../shared/errors/error-message.ts";
import type { MeetingUtterance } from "../../shared/history/history-records.ts";
import type { OperationResult } from "../../shared/ipc/operation-result.ts";
import { toSafeByteBuffer } from "../../shared/ipc/safe-byte-buffer.ts";
import { findTranscriptChange } from "../../shared/meetings/transcript-change.ts";
import type { LocalSpeechEvent, LocalSpeechStart } from "../../shared/models/local-speech.ts";
import { trimmed } from "../../shared/trimmed.ts";
import { denyFeature } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { onPageLost } from "../surfaces/page-presence.ts";
import { sendToSurface } from "../surfaces/window-state.ts";
import { chooseLocalTranscriptionModel } from "./dictation-models.ts";
import { getLocalCleanupService } from "./local-cleanup-service.ts";
import { getLocalRealtimeAsrService } from "./local-realtime-asr-service.ts";
import { localRealtimeWarmupCoordinator } from "./local-realtime-warmup.ts";
import { getMeetingModelStatus } from "./meeting-model.ts";
import {
  getDictationModelConfig,
  getMeetingModelConfig,
  type RealtimeModelConfig,
} from "./realtime-model-config.ts";

async function answer<Data extends object>(
  work: () => Data | Promise<Data>,
): Promise<OperationResult<Data>> {
  try {
    return { success: true, ...(await work()) };
  } catch (error) {
    return { success: false, error: errorMessage(error) };
  }
}

/** The helper repeats a meeting's whole transcript each time; the engine gets what is new in it. */
function createSnapshotFilter(): (event: LocalSpeechEvent) => LocalSpeechEvent {
  let last = { sessionId: "", utterances: [] as MeetingUtterance[] };
  return (event) => {
    if (event.type !== "meeting-snapshot" || !Array.isArray(event.utterances)) return event;
    const before = event.sessionId === last.sessionId ? last.utterances : [];
    last = event;
    return { ...event, ...findTranscriptChange(before, event.utterances) };
  };
}

/** Speech recognition and text cleanup on this computer, for the engine. */
export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  const speech = getLocalRealtimeAsrService();
  const keepNews = createSnapshotFilter();
  speech.on("event", (event) =>
    sendToSurface("engine", "local-realtime-asr-event", keepNews(event)),
  );

  onPageLost("engine", () => speech.abandonSessions());

  function chooseModel(request: LocalSpeechStart): RealtimeModelConfig {
    const config = ctx.getConfig();
    if (request.sessionType === "meeting") {
      if (!getMeetingModelStatus().downloaded) {
        throw new Error("Download Tovrin Local Meetings first.");
      }
      return getMeetingModelConfig(request.identifySpeakers !== false);
    }
    const model = chooseLocalTranscriptionModel(config, request.model);
    const { language, languageHints } = config.modes.transcription.transcription;
    return getDictationModelConfig(model, language, languageHints);
  }

  registry.handle("local-realtime-asr-start", (_sender, request) => {
    if (!ctx.getAuthState().isAuthenticated) return denyFeature();
    return answer(async () => {
      await speech.startSession(request.sessionId, chooseModel(request));
      const isDictation = request.sessionType !== "meeting";
      if (isDictation && ctx.isRewrittenHere?.()) void getLocalCleanupService().loadAhead();
      return {};
    });
  });
  // The next three serve a signed-out user too: the sign-in may end in mid-sentence.
  registry.handle("local-realtime-asr-audio", (_sender, { sessionId, sequence, audio }) =>
    answer(() => speech.sendAudio(sessionId, sequence, toSafeByteBuffer(audio))),
  );
  registry.handle("local-realtime-asr-stop", (_sender, { sessionId, sequence }) =>
    answer(async () => {
      const figures = await speech.stopSession(sessionId, sequence);
      // The next dictation should not have to wait until the helper has its own model back.
      if (figures.modelKind !== "nemotron") {
        localRealtimeWarmupCoordinator.scheduleWarmup(ctx.getConfig(), "meeting-ended");
      }
      return figures;
    }),
  );
  registry.handle("local-realtime-asr-cancel", (_sender, { sessionId }) =>
    answer(async () => {
      await speech.cancelSession(sessionId);
      return {};
    }),
  );

  registry.handle("cleanup-local-text", (_sender, { text }) => {
    if (!ctx.getAuthState().isAuthenticated) return denyFeature();
    return answer(() =>
      trimmed(text) === ""
        ? { text: "", diagnostics: {} }
        : getLocalCleanupService().cleanupText(text),
    );
  });
}
