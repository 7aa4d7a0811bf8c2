import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { SelectedTextCapture } from "../../../src/shared/native/selected-text-capture.ts";
import { isRecord } from "../../../src/shared/value-limits.ts";
import {
  clearBatchCopilotScreenshotSnapshot,
  startCopilotPrefetchDuringRecording,
} from "../absent-features.ts";
import { prewarmQuickRecordingMicrophoneAfterWake } from "../audio/microphone.ts";
import { state } from "../state/runtime-state.ts";
import type { CopilotContextSnapshot } from "./copilot-context.ts";
import { buildInitialScreenshotFromSeed } from "./panel-screenshots.ts";

let wakePrewarm: Promise<CopilotContextSnapshot | null> | null = null;

export function shouldOpenCopilotChatPanelOnHotkeyStart(task: unknown, trigger: unknown): boolean {
  return task === "copilotChat" && isRecord(trigger) && trigger.event === "toggle-copilot";
}

function normalizePanelSelectedText(capture: SelectedTextCapture | null) {
  const isUsable = capture?.status === "ok" && capture.available === true && capture.text.trim();
  return isUsable ? capture : null;
}

async function openPanelWithContext(snapshot: CopilotContextSnapshot | null): Promise<void> {
  const contextSelection = {
    includeScreenshot: state.config?.app?.copilot?.includeScreenshot !== false,
  };
  const sessionId = Number(
    await bridge().copilotChatOpenPanel({
      origin: "hotkey",
      recordingAlreadyStarted: true,
      deferPanelFocus: true,
      transport: "request",
      transcript: "",
      transcriptRaw: "",
      transcriptCleaned: "",
      contextSelection,
      initialScreenshots: [],
      windowInfo: null,
    }),
  );
  if (!sessionId || !snapshot) return;
  const [windowInfo, seed, selectedText] = await Promise.all([
    snapshot.windowInfoPromise.catch(() => null),
    snapshot.screenshotPromise.catch(() => null),
    snapshot.selectedTextPromise.catch(() => null),
  ]);
  const screenshot = buildInitialScreenshotFromSeed(seed, windowInfo);
  bridge().copilotChatUpdatePanelContext({
    sessionId,
    windowInfo,
    selectedText: normalizePanelSelectedText(selectedText),
    initialScreenshots: screenshot ? [screenshot] : [],
    contextSelection,
  });
}

/** The panel stands before anything was said; its context follows when it has been captured. */
export function openCopilotChatPanelForHotkeyStart(
  snapshot: CopilotContextSnapshot | null = null,
): void {
  openPanelWithContext(snapshot ?? state.copilotPrefetchState).catch(() => {});
}

async function runWakePrewarm(): Promise<CopilotContextSnapshot> {
  const snapshot = startCopilotPrefetchDuringRecording();
  try {
    await prewarmQuickRecordingMicrophoneAfterWake();
  } catch (error) {
    console.info("[wake-prewarm] microphone refresh skipped:", errorMessage(error));
  }
  return snapshot;
}

/** After a wake the first request must not pay for a cold microphone and cold context. */
export function startWakePrewarm(): Promise<CopilotContextSnapshot | null> {
  if (state.isRecording || state.isProcessing) return Promise.resolve(state.copilotPrefetchState);
  if (wakePrewarm) return wakePrewarm;
  clearBatchCopilotScreenshotSnapshot();
  wakePrewarm = runWakePrewarm().finally(() => {
    wakePrewarm = null;
  });
  return wakePrewarm;
}
