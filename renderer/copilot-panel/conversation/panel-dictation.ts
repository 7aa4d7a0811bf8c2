import { create } from "zustand";
import type {
  PanelInitPayload,
  PanelTranscriptionDone,
} from "../../../src/shared/copilot/panel-messages.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { OverlayPayload } from "../../../src/shared/overlay/overlay-payload.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { isFiniteNumber } from "../../../src/shared/value-kinds.ts";
import { findSessionTabId, patchTab, useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";
import { EMPTY_HISTORY_SEED } from "./history-seed.ts";
import { focusQuestionInput } from "./question-inputs.ts";

export type MicrophoneState = "idle" | "recording" | "processing";

const SOURCE = "copilot-panel";

/** Follows every recording of the system: while one runs, nothing is sent from here. */
export const useMicrophoneState = create<{ microphone: MicrophoneState }>(() => ({
  microphone: "idle",
}));
const setMicrophone = (microphone: MicrophoneState) => useMicrophoneState.setState({ microphone });

let isAwaitingWords = false;
/** Where the dictation began: the user may look at another chat when its words arrive. */
let dictationTabId = "";

const openTabId = (): string => useCopilotPanelStore.getState().activeTabId;

function dispatch(type: "start_transcription" | "stop"): void {
  isAwaitingWords = true;
  void bridge().overlayAction({ type, source: SOURCE, triggeredAtMs: Date.now() });
}

export function startPanelDictation(): void {
  dictationTabId = openTabId();
  dispatch("start_transcription");
}

export const stopPanelDictation = (): void => dispatch("stop");

/** A session that a hotkey opened is being spoken into already. */
export function followSessionRecording(payload: PanelInitPayload, tabId: string): void {
  isAwaitingWords = payload.recordingAlreadyStarted;
  if (!isAwaitingWords) return;
  dictationTabId = tabId;
  setMicrophone("recording");
}

function appendDictatedText(existing: string, addition: string): string {
  if (!addition) return existing;
  if (!existing.trim()) return addition;
  return `${existing}${/\s$/.test(existing) ? "" : " "}${addition}`;
}

function findTarget(done: PanelTranscriptionDone) {
  const { activeTabId, tabsById } = useCopilotPanelStore.getState();
  const ofSession = findSessionTabId(done.sessionId ?? 0);
  return tabsById[dictationTabId] ?? tabsById[ofSession] ?? tabsById[activeTabId];
}

export function receiveTranscription(done: PanelTranscriptionDone): void {
  if (!isAwaitingWords && done.source !== SOURCE) return;
  const tab = findTarget(done);
  isAwaitingWords = false;
  dictationTabId = "";
  const transcript = trimmed(done.transcriptCleaned) || trimmed(done.transcript);
  if (!transcript || !tab) {
    console.info("[copilot-panel] Recording finished without a transcript.");
    setMicrophone("idle");
    return;
  }
  const { requestId = "", startedAt = "", audioDurationMs } = done;
  const seed = tab.historySeed ?? { ...EMPTY_HISTORY_SEED, requestId, startedAt };
  const isTimed = isFiniteNumber(audioDurationMs) && audioDurationMs >= 0;
  const input = tab.phase === "result" ? "followupInput" : "transcriptInput";
  patchTab(tab.tabId, {
    [input]: appendDictatedText(tab[input], transcript),
    ...(isTimed ? { historySeed: { ...seed, audioDurationMs: Math.round(audioDurationMs) } } : {}),
  });
  if (tab.tabId === openTabId()) focusQuestionInput();
}

export function followIndicator({ phase }: OverlayPayload): void {
  const isRecording = phase === "recording" || phase === "starting";
  setMicrophone(phase === "processing" ? "processing" : isRecording ? "recording" : "idle");
}
