import { expect, it, vi } from "vitest";
import { setRuntimeField } from "../../../src/shared/engine/runtime-adapter.ts";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import * as processor from "./history-retry.ts";
import { findRetryableFailedEntry, retryFailedRecordingFromToast } from "./retry-from-toast.ts";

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
  { keepsSound: true, action: { kind: "retry", label: "Retry", requestId: "a" } },
  { keepsSound: false, action: null },
])("tells where the user is that another try failed too ($keepsSound)", async (row) => {
  const item = { id: 7, requestId: "a", status: "error", audioSizeBytes: 10 };
  const showDesktopNotification = vi.fn(async () => ({ success: true }));
  vi.stubGlobal("api", {
    listHistory: async () => ({ items: [item] }),
    getHistoryEntry: async () => ({ item }),
    updateHistoryEntry: async () => ({ success: true, updated: true }),
    showDesktopNotification,
  } as unknown as PageBridge);
  setRuntimeField("config", { app: { privacy: { persistAudio: row.keepsSound } } } as never);
  vi.mocked(processor.processHistoryRetryRequest).mockResolvedValue({
    status: "error",
    errorMessage: "fetch failed",
    historyPayload: { requestId: "retry-a", finalText: "" },
  } as never);
  await retryFailedRecordingFromToast("a");
  expect(showDesktopNotification).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ title: "You're offline", action: row.action }),
  );
});

it("writes what another try understood also when the history can't take it", async () => {
  const item = { id: 7, requestId: "a", mode: "dictation", status: "error", audioSizeBytes: 10 };
  const pasteText = vi.fn(async (text: string) => ({ success: true, insertedText: text }));
  vi.stubGlobal("api", {
    listHistory: async () => ({ items: [item] }),
    getHistoryEntry: async () => ({ item }),
    updateHistoryEntry: async () => ({ success: false, updated: 0, error: "database is locked" }),
    pasteText,
  } as unknown as PageBridge);
  vi.mocked(processor.processHistoryRetryRequest).mockResolvedValue({
    status: "success",
    historyPayload: { requestId: "retry-a", finalText: "The boots are yellow." },
  } as never);
  await retryFailedRecordingFromToast("");
  expect(pasteText).toHaveBeenCalledExactlyOnceWith("The boots are yellow.", expect.anything());
});
