import { expect, it, vi } from "vitest";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import { processHistoryRetryRequest } from "../retry/history-retry.ts";
import { retryFromToast } from "../retry/retry-from-toast.ts";
import { beginRecording, recordingLifecycle } from "../state/runtime-state.ts";
import { createVoiceRecording } from "../state/voice-recording.ts";
import { handleEnginePowerEvent } from "./power-events.ts";

vi.mock("../retry/history-retry.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  processHistoryRetryRequest: vi.fn(),
}));

vi.mock("./runtime-actions.ts", () => ({
  cancelQuickRecording: () => recordingLifecycle.release(),
  startWakePrewarm: vi.fn(),
}));

const settle = () => new Promise((resolve) => setImmediate(resolve));

it.each([
  { spokenMs: 5000, route: "cloud", toasts: 1 },
  { spokenMs: 5000, route: "cloud", task: "copilotChat", toasts: 1 },
  // Another try would be made in the cloud, and this speaker wants to be heard here only.
  { spokenMs: 5000, route: "local", toasts: 1 },
  // Too short to be kept.
  { spokenMs: 500, route: "cloud", toasts: 0 },
] as const)(
  "tells once after a sleep what became of $spokenMs ms of speech, heard by $route",
  async (sleep) => {
    const { spokenMs, route, task = "dictation", toasts } = sleep;
    const showDesktopNotification = vi.fn(async () => ({ success: true }));
    vi.stubGlobal("api", {
      showDesktopNotification,
      setIndicatorState: vi.fn(),
      resetSystemAudioDucking: async () => {},
      getLatestMeetingDraft: async () => null,
    } as unknown as PageBridge);
    const isKept = { requestId: "a", hasHistory: true };
    const recording = { ...createVoiceRecording({ task, route }), ...isKept };
    recording.spoken.from -= spokenMs;
    beginRecording(recording);
    recordingLifecycle.markRecording();
    for (const type of ["suspend", "resume", "suspend", "resume"] as const) {
      handleEnginePowerEvent({ type });
    }
    await settle();
    expect(showDesktopNotification).toHaveBeenCalledTimes(toasts);
    const retry = { kind: "retry", label: "Retry", requestId: "a" };
    const action = route === "cloud" && task === "dictation" ? retry : null;
    // Somebody may speak on before they have read it.
    const toast = { action, comesBackUntilRead: true };
    if (toasts)
      expect(showDesktopNotification).toHaveBeenCalledWith(expect.objectContaining(toast));
  },
);

const PASTED = { success: true, insertedText: "a" };

it.each([
  { end: "taken back", answer: () => Promise.reject(new Error("aborted")), isTold: true },
  {
    end: "left on the clipboard",
    answer: async () => ({ ...PASTED, channel: "clipboard-fallback" }),
    isTold: true,
  },
  { end: "written", answer: async () => PASTED, isTold: false },
])("tells after a sleep that another try was cut short, unless it was $end", async (sleep) => {
  const showDesktopNotification = vi.fn(async () => ({ success: true }));
  const updateHistoryEntry = vi.fn(async () => ({ success: true, updated: 1 }));
  const item = { id: 1, requestId: "a", mode: "dictation", status: "error", audioSizeBytes: 10 };
  const delivery = Promise.withResolvers<object>();
  const pasteText = vi.fn(() => delivery.promise);
  vi.stubGlobal("api", {
    showDesktopNotification,
    saveHistoryEntry: async () => ({ success: true, id: 1 }),
    updateHistoryEntry,
    pasteText,
    cancelTextDelivery: () => delivery.resolve(sleep.answer()),
    listHistory: async () => ({ items: [item] }),
    getHistoryEntry: async () => ({ item }),
    resetSystemAudioDucking: async () => {},
    getLatestMeetingDraft: async () => null,
  } as unknown as PageBridge);
  vi.mocked(processHistoryRetryRequest).mockResolvedValue({
    status: "success",
    historyPayload: { finalText: "a" },
  } as never);
  const retry = retryFromToast(["a"]);
  await vi.waitUntil(() => pasteText.mock.calls.length > 0);
  handleEnginePowerEvent({ type: "suspend" });
  await retry;
  await settle();
  handleEnginePowerEvent({ type: "resume" });
  await settle();
  const toast = { title: "Recording interrupted", comesBackUntilRead: true };
  expect(showDesktopNotification.mock.calls).toMatchObject(sleep.isTold ? [[toast]] : []);
  expect(updateHistoryEntry).toHaveBeenCalledTimes(sleep.isTold ? 0 : 1);
});
