import { expect, it, vi } from "vitest";
import type { EngineStatePatch } from "../../src/shared/engine/engine-state.ts";
import type { PageBridge } from "../../src/shared/ipc/page-bridge.ts";
import {
  bindDictationSnapshotStoreToEngineState,
  IDLE_DICTATION,
  useDictationSnapshotStore,
} from "./state/dictation-snapshot-store.ts";
import { syncOnboardingPracticeToEngine } from "./state/onboarding-practice-sync.ts";
import { isRuntimeRecording, subscribeRuntimeField } from "./state/runtime-state.ts";
import { useSignedInOnboardingStore } from "./state/signed-in-onboarding-store.ts";

let publish: (patch: EngineStatePatch) => void = () => {};
const invokeEngine = vi.fn<PageBridge["invokeEngine"]>(async () => ({ ok: true, value: null }));
globalThis.api = {
  invokeEngine,
  getEngineState: async () => ({}),
  onEngineStateChanged: (listener: typeof publish) => {
    publish = listener;
    return () => {};
  },
} as unknown as PageBridge;

const dictation = (lastRequestId: string | null) => ({ ...IDLE_DICTATION, lastRequestId });

it("forgets what a dead engine said, and takes what the new one says in the same breath", () => {
  const stop = bindDictationSnapshotStoreToEngineState();
  const changes = vi.fn();
  const stopFlags = subscribeRuntimeField("isRecording", changes);
  const recording = {
    isRecording: true,
    isProcessing: false,
    currentMode: "dictation",
    overlayImproveWritingEnabled: true,
  } as const;
  const voiceSession = { active: null, terminal: null };
  publish({ dictation: dictation("first"), recording, voiceSession });
  publish({ recording });
  expect([isRuntimeRecording(), changes.mock.calls.length]).toEqual([true, 1]);

  publish({ reset: true, dictation: dictation("second") });
  expect(isRuntimeRecording()).toBe(false);
  const { dictationSnapshot, voiceSessionSnapshot } = useDictationSnapshotStore.getState();
  expect(dictationSnapshot.lastRequestId).toBe("second");
  expect(voiceSessionSnapshot).not.toBe(voiceSession);
  stop();
  stopFlags();
});

it("tells the engine of a practice again after it reloaded or refused, and of none in another program", async () => {
  const page = new EventTarget();
  vi.stubGlobal("document", { hasFocus: () => true });
  for (const method of ["addEventListener", "removeEventListener"] as const) {
    vi.stubGlobal(method, page[method].bind(page));
  }
  const { open, close, setPracticeStartPlan } = useSignedInOnboardingStore.getState();
  const sent = () => invokeEngine.mock.calls.map(([, args]) => args?.[0]);
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  const stop = syncOnboardingPracticeToEngine();
  open();
  setPracticeStartPlan("dictation", null);
  setPracticeStartPlan("dictation", null);
  expect(sent()).toEqual([null, "dictation"]);

  publish({ reset: true });
  publish({ dictation: dictation(null) });
  expect(sent()).toEqual([null, "dictation", "dictation"]);

  for (const type of ["blur", "focus"]) page.dispatchEvent(new Event(type));
  expect(sent().splice(0, 5).slice(3)).toEqual([null, "dictation"]);
  invokeEngine.mock.calls.splice(3);

  await settle();
  invokeEngine.mockResolvedValueOnce({ ok: false, error: "The voice engine is starting." });
  close();
  await settle();
  publish({ dictation: dictation(null) });
  expect(sent().slice(3)).toEqual([null, null]);
  stop();
});
