import { create } from "zustand";
import type {
  PanelInitPayload,
  PanelTranscriptionDone,
} from "../../../src/shared/copilot/panel-messages.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { OverlayPayload } from "../../../src/shared/overlay/overlay-payload.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { joinTexts } from "../../../src/shared/unspaced-writing.ts";
import { findSessionTabId, patchTab, useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";
import type { TabFields } from "../tabs/copilot-panel-tab.ts";
import { EMPTY_HISTORY_SEED } from "./history-seed.ts";
import { focusQuestionInput } from "./question-inputs.ts";

export type MicrophoneState = "idle" | "recording" | "processing";

const SOURCE = "copilot-panel";

/** Follows every dictation of the system: while one runs, nothing is sent from here. */
export const useMicrophoneState = create<{ microphone: MicrophoneState }>(() => ({
  microphone: "idle",
}));
const setMicrophone = (microphone: MicrophoneState) => useMicrophoneState.setState({ microphone });

let isAwaitingWords = false;
/** Where the button was pressed: the user may look at another chat when the words arrive. */
let dictationTabId = "";
let spokenTabId = "";
/** Empty once nobody speaks: of a dictation that is cancelled at the pill, no words ever come. */
export const getSpokenTabId = (): string =>
  useMicrophoneState.getState().microphone === "idle" ? "" : spokenTabId;

const openTabId = (): string => useCopilotPanelStore.getState().activeTabId;

function dispatch(type: "start_transcription" | "stop"): void {
  isAwaitingWords = true;
  void bridge().overlayAction({ type, source: SOURCE, triggeredAtMs: Date.now() });
}

export function startPanelDictation(): void {
  dictationTabId = openTabId();
  spokenTabId = dictationTabId;
  dispatch("start_transcription");
}

export const stopPanelDictation = (): void => dispatch("stop");

/** A session that a hotkey opened is being spoken into already. */
export function followSessionRecording(payload: PanelInitPayload, tabId: string): void {
  isAwaitingWords = payload.recordingAlreadyStarted;
  if (!isAwaitingWords) return;
  spokenTabId = tabId;
  setMicrophone("recording");
}

function appendDictatedText(existing: string, addition: string): string {
  if (!addition) return existing;
  return existing.trim() ? joinTexts(existing, addition) : addition;
}

/** A recording that a hotkey began has the session that was opened for it. */
function findTarget({ sessionId = 0 }: PanelTranscriptionDone) {
  const { activeTabId, tabsById } = useCopilotPanelStore.getState();
  return tabsById[findSessionTabId(sessionId) || dictationTabId] ?? tabsById[activeTabId];
}

/** Those that were added in the panel stay. */
function withoutSessionPictures(tab: TabFields): Partial<TabFields> {
  const ofSession = tab.defaultScreenshots.map(({ dataUrl }) => dataUrl);
  return {
    screenshots: tab.screenshots.filter(({ dataUrl }) => !ofSession.includes(dataUrl)),
    defaultScreenshots: [],
  };
}

export function receiveTranscription(done: PanelTranscriptionDone): void {
  if (!isAwaitingWords && done.source !== SOURCE) return;
  const tab = findTarget(done);
  isAwaitingWords = false;
  if (!done.sessionId) dictationTabId = "";
  const transcript = trimmed(done.transcriptCleaned) || trimmed(done.transcript);
  if (!transcript || !tab) {
    console.info("[copilot-panel] Recording finished without a transcript.");
    setMicrophone("idle");
    return;
  }
  const { startedAt = "", audioDurationMs } = done;
  // The pill's camera can be switched off while the question is spoken.
  const isPictureUnwanted = done.contextSelection?.includeScreenshot === false;
  const historySeed = {
    ...(tab.historySeed ?? { ...EMPTY_HISTORY_SEED, startedAt }),
    ...(isPictureUnwanted ? { screenshotDataUrl: null } : {}),
    ...(audioDurationMs ? { audioDurationMs: Math.round(audioDurationMs) } : {}),
  };
  const input = tab.phase === "result" ? "followupInput" : "transcriptInput";
  patchTab(tab.tabId, {
    [input]: appendDictatedText(tab[input], transcript),
    ...(isPictureUnwanted ? withoutSessionPictures(tab) : {}),
    historySeed,
  });
  if (tab.tabId === openTabId()) focusQuestionInput();
}

export function followIndicator({ phase, mode }: OverlayPayload): void {
  const isRecording = phase === "recording" || phase === "starting";
  // One can dictate beside a meeting, and nothing here would end it.
  if (mode === "meeting") setMicrophone("idle");
  else setMicrophone(phase === "processing" ? "processing" : isRecording ? "recording" : "idle");
}
