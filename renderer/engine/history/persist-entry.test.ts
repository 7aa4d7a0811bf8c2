import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { signedOutAuthState } from "../../../src/shared/cloud/account.ts";
import {
  buildHistoryEntryPayload,
  type HistoryEntryPayload,
} from "../../../src/shared/history/history-entry-payload.ts";
import { subscribeHistoryRequestsUpdated } from "../../../src/shared/history/history-notices.ts";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import { state } from "../state/runtime-state.ts";
import { persistHistoryEntry, persistWaitingHistoryEntries } from "./persist-entry.ts";

const saveHistoryEntry = vi.fn<PageBridge["saveHistoryEntry"]>();
const showDesktopNotification = vi.fn(async () => ({ success: true }));
const onUpdated = vi.fn();
let unsubscribe: () => void;

beforeEach(() => {
  state.authState = { ...signedOutAuthState(), isAuthenticated: true };
  vi.stubGlobal("api", { saveHistoryEntry, showDesktopNotification } as unknown as PageBridge);
  vi.spyOn(console, "error").mockImplementation(() => {});
  unsubscribe = subscribeHistoryRequestsUpdated(onUpdated);
});

afterEach(() => {
  unsubscribe();
  vi.clearAllMocks();
  vi.unstubAllGlobals();
});

it("announces a saved request, also a failed one", async () => {
  saveHistoryEntry.mockResolvedValue({ success: true, id: 1 });
  await persistHistoryEntry(buildHistoryEntryPayload({ requestId: "r-1", errorMessage: "x" }));
  expect(state.dictationLastRequestId).toBe("r-1");
  expect(onUpdated).toHaveBeenCalledOnce();
});

const readToasts = () =>
  (showDesktopNotification.mock.calls as unknown as [{ message: string }][]).map(
    ([{ message }]) => message,
  );

it("tells what can't be saved, and saves it with the next entry", async () => {
  vi.useFakeTimers();
  const build = (requestId: string, errorMessage = "") =>
    buildHistoryEntryPayload({ requestId, errorMessage });
  saveHistoryEntry.mockImplementation(async ({ requestId }) => {
    if (requestId === "unsent") throw new Error("The controller is busy.");
    return { success: false, error: "database or disk is full" };
  });
  for (const entry of [build("refused"), build("unsent"), build("failed", "x")]) {
    const saving = persistHistoryEntry(entry);
    await vi.runAllTimersAsync();
    await saving;
  }
  // The failed request has a toast of its own.
  expect(readToasts()).toEqual([
    "Failed to save this item to local history.",
    "Failed to persist local history entry.",
  ]);
  expect(onUpdated).not.toHaveBeenCalled();

  saveHistoryEntry.mockReset().mockResolvedValue({ success: true, id: 1 });
  await persistHistoryEntry(build("next"));
  const saved = saveHistoryEntry.mock.calls.map(([{ requestId }]) => requestId);
  expect(saved).toEqual(["next", "refused", "unsent", "failed"]);
  vi.useRealTimers();
});

it("says nothing of a lock that is soon gone", async () => {
  vi.useFakeTimers();
  saveHistoryEntry.mockResolvedValueOnce({ success: false, error: "database is locked" });
  saveHistoryEntry.mockResolvedValue({ success: true, id: 1 });
  const saving = persistHistoryEntry(buildHistoryEntryPayload());
  await vi.runAllTimersAsync();
  await saving;
  expect(onUpdated).toHaveBeenCalledOnce();
  expect(readToasts()).toEqual([]);
  vi.useRealTimers();
});

it("saves all that waits once it can, and asks for one of them until then", async () => {
  vi.useFakeTimers();
  state.authState.entitlements.historyAccess = true;
  saveHistoryEntry.mockResolvedValue({ success: false, error: "database is locked" });
  for (const requestId of ["a", "b", "c"]) {
    persistHistoryEntry(buildHistoryEntryPayload({ requestId }));
  }
  await vi.advanceTimersByTimeAsync(5000);
  saveHistoryEntry.mockClear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(saveHistoryEntry).toHaveBeenCalledTimes(6);
  saveHistoryEntry.mockClear().mockResolvedValue({ success: true, id: 1 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(saveHistoryEntry.mock.calls.map(([{ requestId }]) => requestId)).toEqual(["c", "a", "b"]);
  vi.useRealTimers();
});

it("forgets the oldest sound, and no text, when the disk stays full", async () => {
  state.authState = signedOutAuthState();
  saveHistoryEntry.mockResolvedValue({ success: false, error: "database or disk is full" });
  const bytes = new Uint8Array(30 * 1024 * 1024);
  const entries = Array.from({ length: 5 }, () => buildHistoryEntryPayload({ audio: { bytes } }));
  for (const entry of entries) await persistHistoryEntry(entry);
  expect(entries.map(({ audio }) => audio !== null)).toEqual([false, true, true, true, true]);
  saveHistoryEntry.mockResolvedValue({ success: true, id: 1 });
  await persistWaitingHistoryEntries();
});

it("saves what came after the sign-out once somebody is signed in again", async () => {
  const entry = buildHistoryEntryPayload({ requestId: "late", finalText: "last words" });
  state.authState = signedOutAuthState();
  saveHistoryEntry.mockResolvedValueOnce({ success: false, error: "Sign in to access history." });
  await persistHistoryEntry(entry);
  expect(showDesktopNotification).not.toHaveBeenCalled();
  saveHistoryEntry.mockClear().mockResolvedValue({ success: true, id: 1 });
  persistWaitingHistoryEntries();
  persistWaitingHistoryEntries();
  await vi.waitFor(() => expect(onUpdated).toHaveBeenCalled());
  expect(saveHistoryEntry).toHaveBeenCalledExactlyOnceWith(entry);
});

it("keeps nothing for the next account of one that has no right to a history", async () => {
  state.authState = signedOutAuthState();
  const refusal = { success: false, error: "Sign in to access history." } as const;
  saveHistoryEntry.mockResolvedValueOnce({ ...refusal, isForbidden: true });
  await persistHistoryEntry(buildHistoryEntryPayload({ finalText: "not for others" }));
  await persistWaitingHistoryEntries();
  expect(saveHistoryEntry).toHaveBeenCalledOnce();
});

it("saves the text of a recording that is too long to be kept", async () => {
  saveHistoryEntry.mockResolvedValue({ success: true, id: 1 });
  const entry: HistoryEntryPayload = buildHistoryEntryPayload({
    finalText: "an hour of text",
    audio: { bytes: new Uint8Array(32 * 1024 * 1024 + 1) },
    screenshot: { bytes: [1] },
  });
  await persistHistoryEntry(entry);
  expect(saveHistoryEntry).toHaveBeenCalledWith({ ...entry, audio: null });
});
