import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { encodePcmChunksToWavBytes } from "../../../src/shared/audio/pcm-wav.ts";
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

it("warns, and announces nothing, when an entry is refused or cannot be sent", async () => {
  const entry = buildHistoryEntryPayload({ requestId: "lost" });
  saveHistoryEntry.mockResolvedValueOnce({ success: false, error: "Sign in to access history." });
  await persistHistoryEntry(entry);
  saveHistoryEntry.mockRejectedValueOnce(new Error("Malformed IPC payload."));
  await persistHistoryEntry(entry);
  const shown = showDesktopNotification.mock.calls as unknown as [{ message: string }][];
  expect(shown.map(([{ message }]) => message)).toEqual([
    "Failed to save this item to local history.",
    "Failed to persist local history entry.",
  ]);
  expect(state.dictationLastRequestId).not.toBe("lost");
  expect(onUpdated).not.toHaveBeenCalled();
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

it("keeps the audio of a long recording in its encoded form", async () => {
  saveHistoryEntry.mockResolvedValue({ success: true, id: 1 });
  const encoded = new Uint8Array([79, 103, 103, 83]);
  const accept = async () => ({ success: true });
  vi.stubGlobal("api", {
    saveHistoryEntry,
    startCloudOpus: accept,
    writeCloudOpus: accept,
    finishCloudOpus: async () => ({ success: true, audio: encoded }),
    cancelCloudOpus: accept,
  } as unknown as PageBridge);
  const bytes = encodePcmChunksToWavBytes([new Uint8Array(32 * 1024 * 1024)]);
  const entry = buildHistoryEntryPayload({ audio: { mimeType: "audio/wav", bytes } });
  await persistHistoryEntry(entry);
  const audio = { mimeType: "audio/ogg", bytes: encoded };
  expect(saveHistoryEntry).toHaveBeenCalledWith({ ...entry, audio });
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
