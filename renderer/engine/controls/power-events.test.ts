import { expect, it, vi } from "vitest";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import { retryFromToast } from "../retry/retry-from-toast.ts";
import { beginRecording, recordingLifecycle } from "../state/runtime-state.ts";
import { createVoiceRecording } from "../state/voice-recording.ts";
import { handleEnginePowerEvent } from "./power-events.ts";

vi.mock("./runtime-actions.ts", () => ({
  cancelQuickRecording: () => recordingLifecycle.release(),
  startWakePrewarm: vi.fn(),
}));

it.each([
  { spokenMs: 5000, route: "cloud", toasts: 1 },
  { spokenMs: 5000, route: "cloud", task: "copilotChat", toasts: 1 },
  // Another try would be made in the cloud, and this speaker wants to be heard here only.
  { spokenMs: 5000, route: "local", toasts: 1 },
  // Too short to be kept.
  { spokenMs: 500, route: "cloud", toasts: 0 },
] as const)(
  "tells once after a sleep what became of $spokenMs ms of speech, heard by $route",
  (sleep) => {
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
    expect(showDesktopNotification).toHaveBeenCalledTimes(toasts);
    const retry = { kind: "retry", label: "Retry", requestId: "a" };
    const action = route === "cloud" && task === "dictation" ? retry : null;
    // Somebody may speak on before they have read it.
    const toast = { action, comesBackUntilRead: true };
    if (toasts)
      expect(showDesktopNotification).toHaveBeenCalledWith(expect.objectContaining(toast));
  },
);

it("tells after a sleep that another try was cut short", async () => {
  const showDesktopNotification = vi.fn(async () => ({ success: true }));
  vi.stubGlobal("api", {
    showDesktopNotification,
    listHistory: () => new Promise(() => {}),
    resetSystemAudioDucking: async () => {},
    getLatestMeetingDraft: async () => null,
  } as unknown as PageBridge);
  const retry = retryFromToast(["a"]);
  handleEnginePowerEvent({ type: "suspend" });
  await retry;
  handleEnginePowerEvent({ type: "resume" });
  expect(showDesktopNotification).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ title: "Recording interrupted", comesBackUntilRead: true }),
  );
});
