/*
 * Runs one whole dictation of the engine inside a page, on a scripted bridge put in place of the
 * page's own. The script's members note what the engine calls them with, and answer its audio with
 * partial texts. Once the entry is saved and the engine idle, the notes are summed up for the test
 * to judge.
 */
import { toggleRecording } from "../renderer/engine/controls/runtime-actions.ts";
import { recordingLifecycle, state } from "../renderer/engine/state/runtime-state.ts";
import type { HistoryEntryPayload } from "../src/shared/history/history-entry-payload.ts";
import type { PageBridge } from "../src/shared/ipc/page-bridge.ts";
import { DEFAULT_CONFIG } from "../src/shared/settings/config-defaults.ts";

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** In a page: one dictation with its real microphone, and a controller that counts what it hears. */
export async function dictate(durationMs: number) {
  const toasts: string[] = [];
  const pasted: string[] = [];
  const saved: HistoryEntryPayload[] = [];
  const chunks: Uint8Array[] = [];
  const levels: number[] = [];
  // Does nothing until the engine subscribes; from then on it is the engine's own listener.
  let emit: (event: Record<string, unknown>) => void = () => {};
  const script: Record<string, unknown> = {
    getOverlayTranscriptionImproveEnabled: async () => false,
    getLocalTranscriptionModelStatus: async () => ({ downloaded: true }),
    showDesktopNotification: async ({ message }: { message: string }) => toasts.push(message),
    pasteText: async (text: string) => {
      pasted.push(text);
      return { success: true, insertedText: text };
    },
    saveHistoryEntry: async (entry: HistoryEntryPayload) => {
      saved.push(entry);
      return { success: true };
    },
    setOverlayWaveformLevel: (level: number) => levels.push(level),
    onLocalRealtimeAsrEvent: (listener: typeof emit) => {
      emit = listener;
      return () => {};
    },
    sendLocalRealtimeAsrAudio: async (chunk: { sessionId: string; audio: Uint8Array }) => {
      chunks.push(chunk.audio);
      // Only a chunk with some byte other than zero yields words: a third chunk with sound gives
      // "3 chunks", a silent one an empty text.
      const text = chunk.audio.some((byte) => byte !== 0) ? `${chunks.length} chunks` : "";
      emit({ sessionId: chunk.sessionId, type: "partial", text });
      return { success: true };
    },
  };
  globalThis.api = new Proxy({} as PageBridge, {
    // Members that the script doesn't name report success, so the engine can call them without a
    // table of the whole bridge.
    get: (_target, member) => script[String(member)] ?? (async () => ({ success: true })),
  });
  state.config = DEFAULT_CONFIG;
  state.authState = { ...state.authState, isAuthenticated: true };

  await toggleRecording("transcription");
  await wait(durationMs);
  await toggleRecording();
  // Idle alone isn't enough, since the results below are read from the saved entry. There is no
  // time limit here.
  while (recordingLifecycle.phase !== "idle" || saved.length === 0) await wait(10);
  // The copy has a buffer of exactly the audio's bytes. Without audio it is empty, and the
  // decoding rejects.
  const sound = new Uint8Array(saved[0]?.audio?.bytes ?? []).buffer;
  const audio = await new OfflineAudioContext(1, 1, 16_000).decodeAudioData(sound);
  // Dividing by 32 takes 32 bytes as a millisecond, which is 16-bit mono at 16,000 samples a
  // second: 48,000 bytes make 1500 ms.
  return {
    toasts,
    pasted,
    errorMessage: saved[0]?.errorMessage,
    savedMs: audio.duration * 1000,
    streamedMs: chunks.reduce((total, chunk) => total + chunk.length, 0) / 32,
    loudest: Math.max(...levels),
    isMicrophoneOpen: state.mediaStream !== null,
  };
}
