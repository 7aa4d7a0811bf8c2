import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type {
  CopilotChatSubmitRequest,
  PanelInitPayload,
  PanelLlmDelta,
  PanelLlmResult,
  SelectedTextSeed,
} from "../../../src/shared/copilot/panel-messages.ts";
import { buildPanelInitPayload } from "../../../src/shared/copilot/panel-payloads.ts";
import type { OperationResult } from "../../../src/shared/ipc/operation-result.ts";
import { isBoundedValue, RICH_MEDIA_VALUE_LIMITS } from "../../../src/shared/ipc/value-limits.ts";
import { EMPTY_ACTIVE_WINDOW } from "../../../src/shared/native/active-window-info.ts";
import type { OverlayPayload } from "../../../src/shared/overlay/overlay-payload.ts";
import { receiveSessions } from "../session-intake.ts";
import {
  closeTab,
  hydrateTabs,
  patch,
  serializeTabs,
  switchTab,
  useCopilotPanelStore,
} from "../tabs/copilot-panel-store.ts";
import type { CapturedScreenshot } from "../tabs/copilot-panel-tab.ts";
import { receiveAnswers } from "./answers.ts";
import {
  followIndicator,
  receiveTranscription,
  startPanelDictation,
  useMicrophoneState,
} from "./panel-dictation.ts";
import { handleSubmit } from "./submit-question.ts";
import { collectTypeTargetHwnds } from "./type-targets.ts";

const { getState, setState, getInitialState } = useCopilotPanelStore;

/** The controller's end of the bridge: it numbers the sessions and waits to be told what to answer. */
function playController() {
  const listeners: Record<string, (payload: unknown) => void> = {};
  const asked: {
    request: CopilotChatSubmitRequest;
    reply: (reply: OperationResult) => void;
  }[] = [];
  const applied: number[] = [];
  const getDesktopSources = vi.fn(async () => []);
  let sessions = 0;
  const open = (payload: Partial<PanelInitPayload>) => {
    sessions += 1;
    const session = buildPanelInitPayload(payload, "tab");
    listeners.onPanelNewSession?.({ ...session, sessionId: sessions });
    return sessions;
  };
  const api = {
    platform: "win32",
    copilotChatOpenPanel: async (payload: object) => open(payload),
    copilotChatSubmit: (request: CopilotChatSubmitRequest) =>
      new Promise<OperationResult>((reply) => {
        expect(isBoundedValue(request, 0, RICH_MEDIA_VALUE_LIMITS)).toBe(true);
        asked.push({ request, reply });
      }),
    panelSessionApplied: (sessionId: number) => applied.push(sessionId),
    getDesktopSources,
    copilotPanelTabsSave: async () => ({ success: true }),
    overlayAction: async () => ({ success: true }),
  };
  vi.stubGlobal(
    "api",
    new Proxy(api, {
      get: (_, name: string) =>
        Reflect.get(api, name) ??
        ((listener: (payload: unknown) => void) => {
          listeners[name] = listener;
          return () => {};
        }),
    }),
  );
  return {
    open,
    asked,
    applied,
    getDesktopSources,
    delta: (sessionId: number, text: string) =>
      listeners.onPanelLlmDelta?.({ sessionId, text, transport: "request" } as PanelLlmDelta),
    result: (sessionId: number, result: Partial<PanelLlmResult>) =>
      listeners.onPanelLlmResult?.({
        sessionId,
        success: true,
        outputType: "paste",
        content: "",
        errorMessage: null,
        transport: "request",
        ...result,
      } as PanelLlmResult),
  };
}

/** The conversation of a tab as one would read it. */
const read = (tabId = getState().activeTabId) =>
  getState().tabsById[tabId]?.conversationHistory.map((turn) =>
    turn.role === "user" ? `? ${turn.text}` : (turn.errorMessage ?? turn.content),
  );

let controller: ReturnType<typeof playController>;
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "info").mockImplementation(() => {});
  vi.stubGlobal("document", { activeElement: null, body: null });
  setState(getInitialState(), true);
  controller = playController();
  receiveAnswers();
  receiveSessions();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it("looks for windows only when the controller has had the time to show the panel", () => {
  controller.open({});
  expect(controller.applied).toEqual([1]);
  vi.advanceTimersByTime(50);
  expect(controller.getDesktopSources).not.toHaveBeenCalled();
  vi.advanceTimersByTime(50);
  expect(controller.getDesktopSources).toHaveBeenCalledOnce();
});

it("sends each question with its own words and the conversation so far", async () => {
  controller.open({ transcriptRaw: "um why", transcriptCleaned: "Why?" });
  void handleSubmit(getState().transcriptInput, false);
  await vi.waitFor(() => expect(controller.asked).toHaveLength(1));
  expect(controller.asked[0]?.request.historyContext).toMatchObject({
    transcriptRaw: "um why",
  });
  void handleSubmit("Impatient", true);
  controller.delta(1, "Be");
  controller.delta(1, "cause");
  expect(read()).toEqual(["? Why?", "Because"]);
  controller.result(1, { content: "Because." });
  expect(getState()).toMatchObject({ isSubmitting: false, phase: "result", streamState: "idle" });

  patch({ followupInput: "And then?" });
  void handleSubmit(" And then? ", true);
  await vi.waitFor(() => expect(controller.asked).toHaveLength(2));
  const followup = controller.asked[1]?.request;
  expect(followup?.historyContext).toMatchObject({
    transcriptRaw: "And then?",
    audio: null,
  });
  expect(followup?.conversationHistory).toMatchObject([{ text: "Why?" }, { content: "Because." }]);
  expect(getState().followupInput).toBe("");
});

it("shows a spoken question above its answer, and keeps it out of the next one's history", async () => {
  controller.open({
    requestId: "voice-1",
    transcriptCleaned: "Why?",
    initialAssistantTurn: { outputType: "display", content: "" },
  });
  controller.delta(1, "Because");
  expect(read()).toEqual(["? Why?", "Because"]);
  controller.result(1, { content: "Because.", transport: "batch" });
  void handleSubmit("And then?", true);
  await vi.waitFor(() => expect(controller.asked).toHaveLength(1));
  expect(controller.asked[0]?.request.historyContext).toMatchObject({
    transcriptRaw: "And then?",
  });
});

it("frees the input after a refusal, and tells a failure once", async () => {
  controller.open({});
  const ask = async (words: string) => {
    const before = controller.asked.length;
    const done = handleSubmit(words, true);
    await vi.waitFor(() => expect(controller.asked).toHaveLength(before + 1));
    return { done, reply: controller.asked[before]?.reply };
  };
  const refused = await ask("One");
  refused.reply?.({ success: false, error: "Sign in to use Copilot chat." });
  await refused.done;
  expect(read()).toEqual(["? One", expect.stringMatching(/^Sign in required\. /)]);
  expect(getState()).toMatchObject({ isSubmitting: false, followupInput: "One" });

  // The failure comes as a result and as the reply, and the next question is asked in between.
  const failed = await ask("Two");
  controller.result(1, { success: false, errorMessage: "Too slow." });
  const next = await ask("Three");
  failed.reply?.({ success: false, error: "Too slow." });
  await failed.done;
  expect(read()?.slice(2)).toEqual(["? Two", "Too slow.", "? Three"]);
  expect(getState().isSubmitting).toBe(true);

  // Its last word was too long to travel.
  controller.delta(1, "Long");
  next.reply?.({ success: true });
  await next.done;
  expect(read()?.at(-1)).toBe("Long");
  expect(getState().isSubmitting).toBe(false);
});

it("keeps what came of an answer that failed, and gives back a question that got none", async () => {
  controller.open({});
  void handleSubmit("Why?", false);
  controller.result(1, { success: false, errorMessage: "Offline." });
  expect(read()).toEqual(["? Why?", "Offline."]);
  expect(getState().followupInput).toBe("Why?");

  void handleSubmit(getState().followupInput, true);
  controller.delta(1, "Half of");
  controller.result(1, { success: false, errorMessage: "Too slow." });
  expect(read()?.slice(2)).toEqual(["? Why?", "Half of", "Too slow."]);
  expect(getState().followupInput).toBe("");

  void handleSubmit("Go on", true);
  await vi.waitFor(() => expect(controller.asked).toHaveLength(3));
  const roles = controller.asked[2]?.request.conversationHistory.map(({ role }) => role);
  expect(roles).toEqual(["user", "assistant", "user", "assistant"]);
});

it("types an answer where its question's text was selected, not where the chat began", () => {
  const windowOf = (hwnd: string) => ({ ...EMPTY_ACTIVE_WINDOW, hwnd });
  controller.open({ windowInfo: windowOf("letter") });
  const likeliest = () => collectTypeTargetHwnds(getState())[0];
  patch({ screenshots: [{ hwnd: "picture" } as CapturedScreenshot] });
  void handleSubmit("What is it?", false);
  controller.result(1, { content: "A letter." });
  expect(likeliest()).toBe("picture");

  patch({ selectedTextContext: { windowInfo: windowOf("minutes") } as SelectedTextSeed });
  void handleSubmit("Make it shorter", true);
  controller.result(1, { content: "Short." });
  // The answer's reader goes on to another window, and nothing is selected there.
  patch({ selectedTextContext: null, windowInfo: windowOf("mail") });
  expect(likeliest()).toBe("minutes");
});

it("goes on in a chat of months, and saves its newest turns", async () => {
  controller.open({});
  const turn = (text: string) => ({ role: "user", text }) as const;
  patch({ conversationHistory: [...Array(1500).fill(turn("Old")), turn("New")], phase: "result" });
  void handleSubmit("Still there?", true);
  await vi.waitFor(() => expect(controller.asked).toHaveLength(1));
  expect(controller.asked[0]?.request.conversationHistory.at(-1)).toEqual(turn("New"));
  const saved = serializeTabs();
  expect(isBoundedValue(saved, 0, RICH_MEDIA_VALUE_LIMITS)).toBe(true);
  expect(JSON.stringify(saved)).toContain("Still there?");
  expect(read()).toHaveLength(1502);
});

it("answers a question in a stored chat there, and in no other", async () => {
  const old = { tabId: "old", phase: "result", transcriptRaw: "Old", conversationHistory: [] };
  hydrateTabs({ tabOrder: ["old"], tabsById: { old } });
  controller.open({});
  const newer = getState().activeTabId;
  switchTab("old");
  void handleSubmit("Still there?", true);
  await vi.waitFor(() => expect(controller.asked).toHaveLength(1));
  const sessionId = controller.asked[0]?.request.sessionId ?? 0;
  expect(controller.applied).toEqual([1, sessionId]);
  expect(getState().tabOrder).toHaveLength(2);

  switchTab(newer);
  controller.delta(sessionId, "Yes");
  controller.result(sessionId, { content: "Yes." });
  expect([read("old"), read(newer)]).toEqual([["? Still there?", "Yes."], []]);
  expect(getState().tabsById.old?.unread).toBe(true);

  closeTab("old");
  controller.delta(sessionId, "Late");
  controller.result(sessionId, { content: "Late" });
  expect(read()).toEqual([]);
});

it("puts dictated words where the dictation began, behind what was typed", async () => {
  controller.open({});
  const first = getState().activeTabId;
  patch({ transcriptInput: "typed" });
  startPanelDictation();
  controller.open({ initialAssistantTurn: { outputType: "display", content: "" } });
  receiveTranscription({ source: "copilot-panel", transcriptCleaned: " spoken ", sessionId: 0 });
  expect(getState().tabsById[first]?.transcriptInput).toBe("typed spoken");

  // A recording that a hotkey began belongs to its session.
  controller.open({ recordingAlreadyStarted: true });
  receiveTranscription({ transcript: "Why?", sessionId: 3, audioDurationMs: 12.4 });
  expect(getState()).toMatchObject({
    transcriptInput: "Why?",
    historySeed: { audioDurationMs: 12 },
  });
  receiveTranscription({ transcript: "Nobody waits for this" });
  expect(getState().transcriptInput).toBe("Why?");
});

it.each([
  ["the panel's button", startPanelDictation, 0],
  ["a hotkey", () => controller.open({ recordingAlreadyStarted: true }), 1],
] as const)("keeps what %s began apart from the next question", (_name, begin, sessionId) => {
  controller.open({});
  begin();
  followIndicator({ phase: "recording", mode: "copilot" } as OverlayPayload);
  const first = getState().activeTabId;
  const next = controller.open({ recordingAlreadyStarted: true });
  const done = { source: "copilot-panel" };
  receiveTranscription({ ...done, transcript: "Why?", sessionId: sessionId && next - 1 });
  receiveTranscription({ ...done, transcript: "How?", sessionId: next });
  expect(getState().tabsById[first]?.transcriptInput).toBe("Why?");
  expect(getState().transcriptInput).toBe("How?");
});

it("keeps an empty question that is being spoken when an answer opens another chat", () => {
  controller.open({});
  const spoken = getState().activeTabId;
  startPanelDictation();
  followIndicator({ phase: "recording", mode: "transcription" } as OverlayPayload);
  controller.open({ initialAssistantTurn: { outputType: "display", content: "" } });
  receiveTranscription({ source: "copilot-panel", transcriptCleaned: "Why?" });
  expect(getState().tabsById[spoken]).toMatchObject({ sessionId: 1, transcriptInput: "Why?" });
  expect(getState()).toMatchObject({ sessionId: 2, followupInput: "" });
});

it("leaves no empty chat behind a dictation that was cancelled at the pill", () => {
  controller.open({});
  startPanelDictation();
  followIndicator({ phase: "recording", mode: "transcription" } as OverlayPayload);
  followIndicator({ phase: "idle", mode: "none" } as OverlayPayload);
  controller.open({});
  expect(getState().tabOrder).toHaveLength(1);
});

it("waits for every dictation to end, and for no meeting", () => {
  const microphoneDuring = (phase: string, mode: string) => {
    followIndicator({ phase, mode } as OverlayPayload);
    return useMicrophoneState.getState().microphone;
  };
  expect(microphoneDuring("starting", "transcription")).toBe("recording");
  expect(microphoneDuring("processing", "copilot")).toBe("processing");
  expect(microphoneDuring("recording", "meeting")).toBe("idle");
});

it("drops the session's picture when the pill's camera was switched off before the words came", () => {
  const panel = playController();
  receiveSessions();
  const picture = (sourceId: string) => ({
    sourceId,
    dataUrl: `data:image/png;base64,${sourceId}`,
  });
  const initialScreenshots = [picture("letter")] as PanelInitPayload["initialScreenshots"];
  panel.open({ recordingAlreadyStarted: true, initialScreenshots });
  patch({ screenshots: [...getState().screenshots, picture("added") as never] });
  const done = { source: "copilot-panel", transcript: "Why?", audioDurationMs: 900 };
  receiveTranscription({ ...done, contextSelection: { includeScreenshot: false } });
  expect(getState()).toMatchObject({
    transcriptInput: "Why?",
    screenshots: [{ sourceId: "added" }],
    defaultScreenshots: [],
    historySeed: { screenshotDataUrl: null, audioDurationMs: 900 },
  });
});
