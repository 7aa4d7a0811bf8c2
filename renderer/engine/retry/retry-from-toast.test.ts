import { expect, it, vi } from "vitest";
import { setRuntimeField } from "../../../src/shared/engine/runtime-adapter.ts";
import { bridge, type PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import { NO_TRANSCRIPT_MESSAGE } from "../cloud/transcribe-audio.ts";
import { keepRecordings } from "../controls/interruption.ts";
import {
  persistVoiceSessionHistoryEntryInBackground,
  untilRequestsAreSaved,
} from "../history/save-request.ts";
import {
  beginRecording,
  getUnfinishedRecordings,
  letGoOfRecording,
  recordingLifecycle,
  releaseRecording,
} from "../state/runtime-state.ts";
import { createVoiceRecording } from "../state/voice-recording.ts";
import * as processor from "./history-retry.ts";
import { findRetryableFailedEntry, retryFromToast } from "./retry-from-toast.ts";

vi.mock("./history-retry.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  processHistoryRetryRequest: vi.fn(),
}));

it("retries the newest failed recording whose audio is there", () => {
  const rows = [
    { id: 5, requestId: "e", status: "success" as const, audioSizeBytes: 10 },
    { id: 4, requestId: "d", status: "error" as const, audioSizeBytes: null },
    { id: 3, requestId: "c", status: "error" as const, audioSizeBytes: 10 },
    { id: 2, requestId: "b", status: "error" as const, audioSizeBytes: 10 },
  ];
  expect(findRetryableFailedEntry(rows)?.id).toBe(3);
  expect(findRetryableFailedEntry(rows, " b ")?.id).toBe(2);
  expect(findRetryableFailedEntry(rows, "d")).toBeUndefined();
});

it.each([
  [true, new Error("fetch failed"), "You're offline"],
  [false, new Error("fetch failed"), "You're offline"],
  [true, new Error('{"ok":false}'), "Something went wrong"],
  [true, Object.assign(new Error("We move."), { status: 503 }), "Tovrin's cloud has a problem"],
])("tells where the user is that another try failed too (%s, %s)", async (...row) => {
  const [keepsSound, failure, title] = row;
  const action = keepsSound ? { kind: "retry", label: "Retry", requestId: "a" } : null;
  const item = { id: 7, requestId: "a", status: "error", audioSizeBytes: 1, audioBytes: [0] };
  const showDesktopNotification = vi.fn(async () => ({ success: true }));
  vi.stubGlobal("api", {
    listHistory: async () => ({ items: [item] }),
    getHistoryEntry: async () => ({ item }),
    updateHistoryEntry: async () => ({ success: true, updated: true }),
    showDesktopNotification,
  } as unknown as PageBridge);
  setRuntimeField("config", { app: { privacy: { persistAudio: keepsSound } } } as never);
  vi.mocked(processor.processHistoryRetryRequest).mockImplementation(
    processor.createHistoryRetryProcessor({ transcribeAudio: () => Promise.reject(failure) }),
  );
  await retryFromToast(["a"]);
  const diagnosticText = expect.stringContaining(`Technical message: ${failure.message}`);
  expect(showDesktopNotification).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ title, action, diagnosticText }),
  );
});

it("says in plain words that another try hears nobody either", async () => {
  const item = { id: 7, requestId: "a", status: "error", audioSizeBytes: 1, audioBytes: [0] };
  const showDesktopNotification = vi.fn(async () => ({ success: true }));
  vi.stubGlobal("api", {
    listHistory: async () => ({ items: [item] }),
    getHistoryEntry: async () => ({ item }),
    showDesktopNotification,
  } as unknown as PageBridge);
  const transcribeAudio = () => Promise.reject(new Error(NO_TRANSCRIPT_MESSAGE));
  vi.mocked(processor.processHistoryRetryRequest).mockImplementation(
    processor.createHistoryRetryProcessor({ transcribeAudio }),
  );
  await retryFromToast(["a"]);
  expect(showDesktopNotification).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ message: "No voice detected." }),
  );
});

it("writes what another try understood also when the history can only take it later", async () => {
  const item = { id: 7, requestId: "a", mode: "dictation", status: "error", audioSizeBytes: 10 };
  const pasteText = vi.fn(async (text: string) => ({ success: true, insertedText: text }));
  const locked = { success: false, updated: 0, error: "database is locked" };
  const updateHistoryEntry = vi.fn(async () => locked);
  vi.stubGlobal("api", {
    listHistory: async () => ({ items: [item] }),
    getHistoryEntry: async () => ({ item }),
    saveHistoryEntry: async () => ({ success: true, id: 8 }),
    updateHistoryEntry,
    pasteText,
  } as unknown as PageBridge);
  const historyPayload = { requestId: "retry-a", finalText: "The boots are yellow." };
  const result = { status: "success", historyPayload } as never;
  vi.mocked(processor.processHistoryRetryRequest).mockResolvedValue(result);
  await retryFromToast([""]);
  expect(pasteText).toHaveBeenCalledExactlyOnceWith("The boots are yellow.", expect.anything());
  updateHistoryEntry.mockClear().mockResolvedValue({ ...locked, success: true, updated: 1 });
  await untilRequestsAreSaved();
  expect(updateHistoryEntry).toHaveBeenCalledExactlyOnceWith(7, historyPayload);
});

/** As the service answers when the test gets round to it. */
function scriptRetries(requestIds: readonly string[]) {
  const pasted: string[] = [];
  const copied: string[] = [];
  const items = requestIds.map((requestId, index) => {
    return { id: index + 1, requestId, mode: "dictation", status: "error", audioSizeBytes: 10 };
  });
  vi.stubGlobal("api", {
    listHistory: async () => ({ items }),
    getHistoryEntry: async (id: number) => ({ item: items[id - 1] }),
    saveHistoryEntry: async () => ({ success: true, id: 1 }),
    updateHistoryEntry: async () => ({ success: true, updated: 1 }),
    writeClipboard: async (text: string) => copied.push(text),
    pasteText: async (text: string) => {
      pasted.push(text);
      return { success: true, insertedText: text };
    },
  } as unknown as PageBridge);
  const answers = new Map(requestIds.map((id) => [id, Promise.withResolvers<void>()]));
  vi.mocked(processor.processHistoryRetryRequest).mockImplementation(async ({ item }) => {
    await answers.get(item.requestId)?.promise;
    return { status: "success", historyPayload: { finalText: item.requestId } } as never;
  });
  return {
    copied,
    items,
    pasted,
    answer: (requestId: string) => answers.get(requestId)?.resolve(),
  };
}

const settle = () => new Promise((resolve) => setImmediate(resolve));

it("writes all that failed in the order spoken, after what is still on its way", async () => {
  const { answer, pasted } = scriptRetries(["first", "second"]);
  const spoken = createVoiceRecording({ task: "dictation" });
  beginRecording(spoken);
  letGoOfRecording();
  // The first was tried before, and failed again when the second had failed already.
  const retry = retryFromToast(["second", "first"]);
  answer("second");
  await settle();
  answer("first");
  await settle();
  expect(pasted).toEqual([]);
  releaseRecording(spoken);
  await retry;
  expect(pasted).toEqual(["first", "second"]);
});

it("calls a text written only once it is", async () => {
  const { answer } = scriptRetries(["first"]);
  const writing = Promise.withResolvers<{ success: true; insertedText: string }>();
  const pasteText = vi.fn(() => writing.promise);
  const updateHistoryEntry = vi.fn(async () => ({ success: true, updated: 1 }));
  Object.assign(bridge(), { pasteText, updateHistoryEntry });
  answer("first");
  const retry = retryFromToast(["first"]);
  await vi.waitUntil(() => pasteText.mock.calls.length > 0);
  expect(updateHistoryEntry).not.toHaveBeenCalled();
  writing.resolve({ success: true, insertedText: "first" });
  await retry;
  expect(updateHistoryEntry).toHaveBeenCalled();
});

it("leaves the entry as it was when its user gives up the text that waits to be pasted", async () => {
  const { answer, copied } = scriptRetries(["first"]);
  const pasting = Promise.withResolvers<never>();
  const pasteText = vi.fn(() => pasting.promise);
  const cancelTextDelivery = () => pasting.reject(new Error("aborted"));
  const updateHistoryEntry = vi.fn(async () => ({ success: true, updated: 1 }));
  Object.assign(bridge(), { cancelTextDelivery, pasteText, updateHistoryEntry });
  answer("first");
  const retry = retryFromToast(["first"]);
  await vi.waitUntil(() => pasteText.mock.calls.length > 0);
  for (const { controller } of getUnfinishedRecordings()) controller.abort();
  await retry;
  await expect(pasting.promise).rejects.toThrow();
  await settle();
  expect([updateHistoryEntry.mock.calls, copied]).toEqual([[], []]);
});

it.each([
  { end: "is taken back", answer: () => Promise.reject(new Error("aborted")), isTold: true },
  { end: "hangs", answer: () => new Promise<never>(() => {}), isTold: true },
  { end: "is being pasted", answer: async () => ({ success: true }), isTold: false },
])("leaves word of a text that $end when Tovrin is closed: $isTold", async (quit) => {
  const { answer } = scriptRetries(["first"]);
  const pasting = Promise.withResolvers<object>();
  const pasteText = vi.fn(() => pasting.promise);
  const cancelTextDelivery = () => pasting.resolve(quit.answer());
  const showDesktopNotification = vi.fn(async () => ({ success: true }));
  Object.assign(bridge(), { cancelTextDelivery, pasteText, showDesktopNotification });
  answer("first");
  void retryFromToast(["first"]);
  await vi.waitUntil(() => pasteText.mock.calls.length > 0);
  await keepRecordings();
  const action = expect.objectContaining({ kind: "retry", requestId: "first" });
  expect(showDesktopNotification.mock.calls).toEqual(
    quit.isTold ? [[expect.objectContaining({ action })]] : [],
  );
});

it("copies all of them for whoever pastes by hand", async () => {
  const { answer, copied } = scriptRetries(["first", "second"]);
  setRuntimeField("config", { output: { paste: false } } as never);
  for (const requestId of ["first", "second"]) answer(requestId);
  await retryFromToast(["first", "second"]);
  setRuntimeField("config", null);
  expect(copied.at(-1)).toBe("first second");
});

it("waits for a sentence that is on its way into the history", async () => {
  const { answer, items, pasted } = scriptRetries(["late"]);
  const [item] = items.splice(0);
  Object.assign(bridge(), {
    saveHistoryEntry: async () => {
      if (item) items.push(item);
      return { success: true, id: 1 };
    },
  });
  const sound = Promise.withResolvers<null>();
  const request = { requestId: "late", mode: "dictation", startedAtMs: 0, completedAtMs: 0 };
  persistVoiceSessionHistoryEntryInBackground(request as never, sound.promise);
  answer("late");
  const retry = retryFromToast(["late"]);
  await settle();
  sound.resolve(null);
  await retry;
  expect(pasted).toEqual(["late"]);
});

it("waits for the sound of a long recording, which is put behind its words", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  const { answer, items, pasted } = scriptRetries(["long"]);
  Object.assign(items[0] ?? {}, { audioDurationMs: 900_000, audioSizeBytes: null });
  answer("long");
  const retry = retryFromToast(["long"]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(pasted).toEqual([]);
  Object.assign(items[0] ?? {}, { audioSizeBytes: 10 });
  await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
  await retry;
  expect(pasted).toEqual(["long"]);
});

it("holds what is said next up for a few seconds, until it is cancelled", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const { answer, pasted } = scriptRetries(["hanging"]);
  const turns: string[] = [];
  const speak = (name: string) => {
    const recording = createVoiceRecording({ task: "dictation" });
    beginRecording(recording);
    recording.turn.then(() => turns.push(name));
    recordingLifecycle.release();
  };
  const retries = [retryFromToast(["hanging"])];
  speak("patient");
  await settle();
  expect(turns).toEqual([]);
  vi.advanceTimersByTime(5000);
  await settle();
  expect(turns).toEqual(["patient"]);

  retries.push(retryFromToast(["hanging"]));
  speak("after the cancel");
  for (const { controller } of getUnfinishedRecordings()) controller.abort();
  await Promise.all(retries);
  answer("hanging");
  await settle();
  vi.useRealTimers();
  expect([turns, pasted]).toEqual([["patient", "after the cancel"], []]);
  expect(getUnfinishedRecordings()).toEqual([]);
});
