import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { isBoundedValue, RICH_MEDIA_VALUE_LIMITS } from "../../../src/shared/ipc/value-limits.ts";
import {
  createSessionTab,
  hydrateTabs,
  patch,
  patchSession,
  patchTab,
  serializeTabs,
  switchTab,
  useCopilotPanelStore,
} from "./copilot-panel-store.ts";
import { deriveTabTitle, EMPTY_TAB_FIELDS } from "./copilot-panel-tab.ts";
import { formatRelativeTabTime } from "./relative-tab-time.ts";
import { saveTabsNow, startTabPersistence } from "./tab-persistence.ts";

const { getState, setState, getInitialState } = useCopilotPanelStore;
const WINDOW = {
  title: "Notes",
  processName: "notes",
  pid: 4,
  hwnd: "12",
  activeElement: null,
  bounds: null,
  clientBounds: null,
  displayId: "",
};

beforeEach(() => {
  vi.useFakeTimers();
  setState(getInitialState(), true);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("shows the open tab at the top level, and marks an answer in another one", () => {
  const first = createSessionTab(1);
  patch({ transcriptInput: "  Why is\n the sky blue? " });
  createSessionTab(2);
  expect(getState()).toMatchObject({ sessionId: 2, transcriptInput: "" });

  expect(patchSession(1, { streamState: "streaming" })).toBe(true);
  expect(getState().tabsById[first]).toMatchObject({
    title: "Why is the sky blue?",
    unread: true,
  });
  expect(getState().streamState).toBe("idle");
  switchTab(first);
  expect(getState()).toMatchObject({ sessionId: 1, streamState: "streaming" });
  expect(getState().tabsById[first]?.unread).toBe(false);

  expect([patchSession(0, {}), patchSession(9, {}), patchTab("gone", {})]).toEqual([
    false,
    false,
    false,
  ]);
});

it("takes a second look at the same window for no change", () => {
  const tabId = createSessionTab(1);
  patch({ windowInfo: WINDOW });
  const listener = vi.fn();
  useCopilotPanelStore.subscribe(listener);
  vi.advanceTimersByTime(1000);
  patchTab(tabId, { windowInfo: { ...WINDOW } });
  expect(listener).not.toHaveBeenCalled();
  patchTab(tabId, { windowInfo: { ...WINDOW, title: "Notes 2" } });
  expect(listener).toHaveBeenCalledOnce();
});

it("stores conversations, and neither pictures nor selected text nor sound", () => {
  const seed = {
    startedAt: "",
    transcriptRaw: "hi",
    transcriptCleaned: "Hi",
    windowInfo: WINDOW,
    screenshotDataUrl: "data:image/png;base64,SECRET",
    audio: { mimeType: "audio/webm", bytes: new Uint8Array([1]) },
    audioDurationMs: 5,
  };
  createSessionTab(4);
  patch({
    phase: "result",
    historySeed: seed,
    conversationHistory: [
      { role: "user", text: "Hi" },
      { role: "assistant", outputType: "display", content: "Hello", errorMessage: null },
    ],
    screenshots: [{ dataUrl: "data:image/png;base64,SECRET" } as never],
    selectedTextContext: { text: "SECRET" } as never,
  });
  const snapshot = serializeTabs();
  expect(JSON.stringify(snapshot)).not.toContain("SECRET");
  expect(isBoundedValue(snapshot, 0, RICH_MEDIA_VALUE_LIMITS)).toBe(true);

  const { conversationHistory } = getState();
  setState(getInitialState(), true);
  hydrateTabs(JSON.parse(JSON.stringify(snapshot)));
  expect(getState()).toMatchObject({ conversationHistory, sessionId: 0, phase: "result" });
  expect(getState().historySeed).toEqual({ ...seed, screenshotDataUrl: null, audio: null });
});

it("reads what is left of a damaged file", () => {
  hydrateTabs({
    activeTabId: "b",
    tabOrder: ["a", "a2", "b", "none", "blank", 5],
    tabsById: {
      a: { tabId: "a", transcriptRaw: "One", conversationHistory: [null], screenshots: "x" },
      a2: { tabId: "a", transcriptRaw: "Two" },
      b: { transcriptRaw: "Three", createdAt: "yesterday", historySeed: 4 },
      none: "text",
      blank: { tabId: "blank" },
    },
  });
  const { tabOrder, tabsById, tabsHydrated } = getState();
  expect(tabsHydrated).toBe(true);
  expect(tabOrder.map((id) => tabsById[id]?.transcriptRaw)).toEqual(["One", "Three"]);
  expect(tabsById.a).toMatchObject({ conversationHistory: [], screenshots: [] });
});

it("reads a conversation without the turns and summaries that are damaged", () => {
  const answer = { role: "assistant", outputType: "paste", content: "So.", errorMessage: null };
  const question = { role: "user", text: "Why?" };
  const old = {
    tabId: "old",
    phase: "result",
    conversationHistory: [{ ...question, contextSummary: {} }, null, { role: "user" }, answer],
  };
  hydrateTabs({ activeTabId: "old", tabOrder: ["old"], tabsById: { old } });
  expect(getState().conversationHistory).toEqual([question, answer]);
});

it("says of an answer that the application's end cut off that there was more", () => {
  createSessionTab(4);
  const question = { role: "user", text: "Why?" } as const;
  const begun = { role: "assistant", outputType: "display", content: "Be", errorMessage: null };
  patch({ phase: "result", conversationHistory: [question, begun as never], isSubmitting: true });
  const [cutOff] = [serializeTabs(), patch({ isSubmitting: false })];
  const complete = serializeTabs();
  const restore = (snapshot: unknown) => {
    setState(getInitialState(), true);
    hydrateTabs(snapshot as never);
    return getState().conversationHistory;
  };
  expect(restore(cutOff)).toEqual([
    question,
    begun,
    { ...begun, content: "", errorMessage: expect.stringContaining("cut off") },
  ]);
  expect(restore(complete)).toEqual([question, begun]);
});

const ANSWERED = [
  { role: "user", text: "Why?" },
  { role: "assistant", outputType: "paste", content: "So.", errorMessage: null },
];

it.each([
  [ANSWERED, "", { followupInput: "And then?" }],
  [ANSWERED, "Or", { followupInput: "And then?\n\nOr" }],
  [[], "Or", { phase: "review", transcriptInput: "And then?\n\nOr", followupInput: "" }],
])(
  "gives back a question that waited when the application ended: %j %j",
  (conversationHistory, followupInput, given) => {
    const waiting = { role: "user", text: "And then?" };
    const old = { tabId: "old", phase: "result", transcriptInput: "And then?", followupInput };
    const turns = [...conversationHistory, waiting];
    const tabsById = { old: { ...old, conversationHistory: turns } };
    hydrateTabs({ activeTabId: "old", tabOrder: ["old"], tabsById });
    expect(getState()).toMatchObject({ ...given, conversationHistory });
  },
);

it("saves a burst of changes once, and nothing before the stored chats are read", async () => {
  const saved: unknown[] = [];
  const { promise: stored, resolve: answer } = Promise.withResolvers<unknown>();
  vi.stubGlobal("addEventListener", () => {});
  vi.stubGlobal("removeEventListener", () => {});
  vi.stubGlobal("api", {
    copilotRepositoryCommand: () => stored,
    copilotPanelTabsSave: async (snapshot: unknown) => saved.push(snapshot),
  });
  const stop = startTabPersistence();
  createSessionTab(1);
  saveTabsNow();
  await vi.advanceTimersByTimeAsync(1000);
  expect(saved).toEqual([]);

  const old = { tabId: "old", transcriptRaw: "Old" };
  answer({ success: true, snapshot: { tabOrder: ["old"], tabsById: { old } } });
  await vi.advanceTimersByTimeAsync(300);
  patch({ followupInput: "a" });
  await vi.advanceTimersByTimeAsync(300);
  expect(saved).toEqual([]);
  await vi.advanceTimersByTimeAsync(50);
  expect(saved).toEqual([expect.objectContaining({ tabOrder: [getState().activeTabId, "old"] })]);

  // Another window came to the front.
  const { updatedAt } = getState().tabsById[getState().activeTabId] ?? {};
  patch({ windowInfo: WINDOW, activeSourceSuggestionId: "window:12:0" });
  await vi.advanceTimersByTimeAsync(1000);
  expect(saved).toHaveLength(1);
  expect(getState().tabsById[getState().activeTabId]?.updatedAt).toBe(updatedAt);

  patch({ followupInput: "ab" });
  stop();
  stop();
  await vi.advanceTimersByTimeAsync(1000);
  expect(saved).toHaveLength(2);
});

it("names a chat after its first words", () => {
  const title = (transcriptInput: string) =>
    deriveTabTitle({ ...EMPTY_TAB_FIELDS, transcriptInput });
  expect(title("x".repeat(44))).toBe("x".repeat(44));
  expect(title("x".repeat(45))).toBe(`${"x".repeat(43)}...`);
  expect(title(" ")).toBe("New chat");
});

it("tells the age of a chat in a word", () => {
  const now = Date.UTC(2026, 5, 20, 12);
  const ago = (minutes: number) => formatRelativeTabTime(now - minutes * 60_000, now);
  expect([-5, 59, 60, 24 * 60, 47 * 60, 48 * 60, 6 * 24 * 60].map(ago)).toEqual([
    "Just now",
    "59m ago",
    "1h ago",
    "Yesterday",
    "Yesterday",
    "2d ago",
    "6d ago",
  ]);
  expect(ago(7 * 24 * 60)).toMatch(/13/);
  expect(formatRelativeTabTime(0, now)).toBe("");
});
