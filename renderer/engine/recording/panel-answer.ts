import type { CopilotAnswer } from "../../../src/shared/copilot/panel-messages.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { resolveCopilotContext } from "../copilot/context-snapshot.ts";
import { passToPanel } from "../state/runtime-state.ts";
import type { PanelAnswer, VoiceRecording } from "../state/voice-recording.ts";
import { openCopilotResultPanel } from "./text-output.ts";

async function openSession(recording: VoiceRecording, transcript: string): Promise<number> {
  const { copilotContext, overlayCopilotOptions, pendingStopRequestedAtMs } = recording;
  const { includeScreenshot } = overlayCopilotOptions;
  const context = await resolveCopilotContext(copilotContext, overlayCopilotOptions);
  const sessionId = await openCopilotResultPanel({
    ...context,
    transport: "realtime",
    requestId: recording.requestId,
    startedAt: new Date(pendingStopRequestedAtMs ?? Date.now()).toISOString(),
    rawText: transcript,
    contextSelection: { includeScreenshot },
    deferPanelFocus: !passToPanel(recording),
  });
  return sessionId ?? 0;
}

/** Opens the panel for an answer whose first words are on their way. */
export function openPanelAnswer(recording: VoiceRecording, transcript: string): PanelAnswer {
  // Nothing goes to the panel before its session has a number: it would land in an older one.
  const session = openSession(recording, transcript).catch(() => 0);
  let isEnded = false;

  async function finish(answer: CopilotAnswer | null, errorMessage: string | null) {
    if (isEnded) return false;
    isEnded = true;
    const sessionId = await session;
    if (!sessionId) return false;
    const { outputType, content } = answer ?? { outputType: "display", content: "" };
    bridge().copilotChatPanelResult({
      sessionId,
      success: answer !== null,
      outputType,
      content,
      errorMessage,
      llmOutput: content,
      transport: "realtime",
      streamState: "idle",
    });
    return true;
  }

  const panelAnswer: PanelAnswer = {
    write(text) {
      if (isEnded) return;
      void session.then((sessionId) => {
        if (!sessionId) return;
        const streaming = { transport: "realtime", streamState: "streaming" } as const;
        bridge().copilotChatPanelStream({ sessionId, text, ...streaming });
      });
    },
    complete: (answer) => finish(answer, null),
    fail: (message) => void finish(null, message),
  };
  // However the request ends, the panel must not wait for words that never come.
  recording.signal.addEventListener("abort", () => panelAnswer.fail("Canceled."));
  return panelAnswer;
}
