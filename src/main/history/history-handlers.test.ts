import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { noEntitlements, signedOutAuthState } from "../../shared/cloud/account.ts";
import { buildHistoryEntryPayload } from "../../shared/history/history-entry-payload.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { register } from "./history-handlers.ts";
import { HistoryStore } from "./history-store.ts";

vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));

let store: HistoryStore | null;
let storeError: string | null;
let entitlements = noEntitlements();
let privacy = { persistAudio: true, persistScreenshots: true };

type Handler = (sender: unknown, ...args: unknown[]) => unknown;
const handlers = new Map<string, Handler>();
const registry = {
  handle: (channel: string, handler: Handler) => handlers.set(channel, handler),
  on: (channel: string, handler: Handler) => handlers.set(channel, handler),
} as unknown as IpcRegistry;
const ask = (channel: string, ...args: unknown[]) => handlers.get(channel)?.({}, ...args);

beforeEach(() => {
  vi.spyOn(console, "warn").mockReturnValue();
  store = new HistoryStore(":memory:");
  store.init();
  storeError = null;
  entitlements = { ...noEntitlements(), historyAccess: true, meetingAccess: true };
  privacy = { persistAudio: true, persistScreenshots: true };
  register(
    {
      getHistoryStore: () => store,
      getHistoryStoreError: () => storeError,
      getAuthState: () => ({ ...signedOutAuthState(), entitlements }),
      getConfig: () => ({ app: { privacy } }),
    } as unknown as IpcHandlerContext,
    registry,
  );
});

afterEach(() => store?.close());

const entry = buildHistoryEntryPayload({
  requestId: "r-1",
  finalText: "text",
  audio: { bytes: [1] },
  screenshot: { bytes: [2] },
});

const REQUESTS: [channel: string, args: unknown[], withoutError: object][] = [
  ["history-save-entry", [entry], { success: false }],
  ["history-update", [1, entry], { success: false, updated: 0 }],
  ["history-list", [], { items: [], total: 0 }],
  ["history-get", [1], { item: null }],
  ["history-delete", [1], { success: false, deleted: 0 }],
  ["history-clear", [], { success: false, deleted: 0 }],
];

it.each(REQUESTS)("%s answers why it cannot", async (channel, args, withoutError) => {
  store?.close();
  expect(await ask(channel, ...args)).toStrictEqual({
    ...withoutError,
    error: "History store is not initialized.",
  });
  store = null;
  storeError = "file is not a database";
  expect(await ask(channel, ...args)).toStrictEqual({ ...withoutError, error: storeError });
  entitlements = { ...noEntitlements(), meetingAccess: true };
  expect(await ask(channel, ...args)).toStrictEqual({
    ...withoutError,
    error: "Sign in to access history.",
  });
});

it("asks each kind of activity for its own access", async () => {
  entitlements = { ...noEntitlements(), historyAccess: true };
  for (const operation of ["list", "get", "delete", "clear"]) {
    expect(await ask("activity-operation", { kind: "meetings", operation, id: 1 })).toStrictEqual({
      kind: "meetings",
      items: [],
      total: 0,
      error: "Activity is unavailable for this account.",
    });
  }
  expect(
    await ask("activity-operation", { kind: "requests", operation: "get", id: 1 }),
  ).toStrictEqual({
    kind: "requests",
    item: null,
  });
});

it("lists, reads and removes both kinds of activity", async () => {
  await ask("history-save-entry", entry);
  store?.insertMeetingEntry({ requestId: "m-1" });
  store?.upsertMeetingDraft({ requestId: "m-2" });
  const run = (kind: string, operation: string, more = {}) =>
    ask("activity-operation", { kind, operation, ...more });

  expect(await run("requests", "list", { offset: 1 })).toStrictEqual({
    kind: "requests",
    items: [],
    total: 1,
  });
  expect(await run("meetings", "list")).toMatchObject({
    items: [{ requestId: "m-1" }],
    draft: { requestId: "m-2" },
  });
  expect(await run("meetings", "get", { id: 1 })).toMatchObject({ item: { requestId: "m-1" } });
  expect(await run("requests", "delete", { id: 1 })).toStrictEqual({
    kind: "requests",
    success: true,
    deleted: 1,
  });
  expect(await run("meetings", "clear")).toMatchObject({ deleted: 1 });
  expect(await run("meetings", "list")).toMatchObject({ total: 0, draft: { requestId: "m-2" } });
  expect(await run("requests", "burn")).toEqual({
    success: false,
    error: "Unknown activity operation.",
  });
  expect(await run("letters", "list")).toEqual({ success: false, error: "Unknown activity kind." });
});

it("stores only the media that the user lets it keep", async () => {
  privacy = { persistAudio: false, persistScreenshots: true };
  expect(await ask("history-save-entry", entry)).toEqual({ success: true, id: 1 });
  expect(store?.getEntryById(1)).toMatchObject({ hasAudio: false, hasScreenshot: true });
  // A retry writes back what was stored before.
  expect(await ask("history-update", 1, entry)).toEqual({ success: true, updated: 1 });
  expect(store?.getEntryById(1)).toMatchObject({ hasAudio: true });
  expect(await ask("history-update", 2, entry)).toEqual({ success: true, updated: 0 });
});
