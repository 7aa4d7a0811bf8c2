/*
 * Puts written, typed and spoken questions to a scripted cloud and checks what the caller gets,
 * what the panel is told and what the history keeps. The written question calls its client
 * directly; the other two go through the handlers registered on the shell, as a window would. A
 * test first scripts the next reply, then asks, then compares. One cloud, one in-memory history
 * and one recorded panel serve the whole run. The panel's record and the timing are reset before
 * each test but the history is not, so tests look at the newest entry or compare totals.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { startSignedInCloud } from "../../../dev/cloud/signed-in-cloud.ts";
import type {
  CopilotBatchPanelStreamRequest,
  CopilotChatSubmitRequest,
} from "../../shared/copilot/panel-messages.ts";
import { HistoryStore } from "../history/history-store.ts";
import { registerBatchPanelStreams } from "./batch-panel-stream.ts";
import { runCopilotLlm } from "./cloud-text-client.ts";
import { registerTypedQuestions } from "./typed-question.ts";

// Takes effect for the imported modules too, so the handlers run without a real Electron process.
vi.mock("electron", () => import("../../../dev/cloud/plain-shell.ts"));

type Message = [channel: string, payload: Record<string, unknown>];
/**
 * Vitest moves vi.mock calls above the imports, so whatever their factories use has to be hoisted
 * as well; an ordinary const would not be initialised yet.
 */
const panel = vi.hoisted(() => ({ heard: [] as Message[], onMessage: () => {} }));
vi.mock("../copilot-panel/panel-sessions.ts", () => {
  // Records first and calls the hook second, so a hook that counts the messages already sees the
  // one that woke it.
  const hear = (...message: Message) => {
    panel.heard.push(message);
    panel.onMessage();
  };
  const showPanelWithData = (session: Record<string, unknown>) => {
    hear("panel-new-session", session);
    // The id the panel gives a new session; the spoken tests expect the messages that follow to
    // carry it.
    return 7;
  };
  return { sendToPanelSession: hear, showPanelWithData };
});

const deltas = () =>
  panel.heard.filter(([channel]) => channel === "panel-llm-delta").map(([, { text }]) => text);
const lastResult = () => panel.heard.at(-1)?.[1];

type SignedInCloud = Awaited<ReturnType<typeof startSignedInCloud>>;
let cloud: SignedInCloud["cloud"];
let shell: SignedInCloud["shell"];
let ctx: SignedInCloud["ctx"];
const askEngine = vi.fn(async () => ({ ok: true, value: true }));
const history = new HistoryStore(":memory:");
/**
 * Sorted by id, highest first, because the store fills up over the run and the order of its list
 * is not relied on.
 */
const lastEntry = () => history.listEntries().items.toSorted((one, other) => other.id - one.id)[0];
/**
 * With screenshots switched off, a typed question still sends its picture, but its entry is
 * expected to hold null in its place.
 */
const privacy = { persistAudio: true, persistScreenshots: false };

beforeAll(async () => {
  const started = await startSignedInCloud();
  ({ cloud, ctx, shell } = started);
  history.init();
  // The handlers below are registered with this same object, so the config, history and engine set
  // here are the ones they work with.
  Object.assign(started.ctx, {
    getConfig: () => ({ app: { privacy } }),
    getHistoryStore: () => history,
    askEngine,
  });
  registerTypedQuestions(started.ctx, shell.registry);
  registerBatchPanelStreams(started.ctx, shell.registry);
});
afterAll(async () => {
  history.close();
  await cloud.stop();
});
beforeEach(() => {
  panel.heard = [];
  panel.onMessage = () => {};
  cloud.script.pieceDelayMs = 0;
  // answerSlowly leaves the timers faked; without this a later test that waits on a real timeout
  // could hang.
  vi.useRealTimers();
});

/** An answer in four pieces, each of which seems to be that long in coming. */
function answerSlowly(pieceMs: number): void {
  // Only these two are faked, so promises, network traffic and Date go on as usual while the time
  // limits obey the test.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  cloud.script.pieceDelayMs = 20;
  cloud.script.answerNext({ transcript: "why", content: "x", deltas: ["A", " ", "pla", "n."] });
  // The clock moves only when the panel hears something, so the silence falls after a message and
  // is measured from there.
  panel.onMessage = () => vi.advanceTimersByTime(pieceMs);
}

const PICTURE = "data:image/png;base64,iVBORw0KGgo=";
/**
 * The type never fits any other, which lets these partial objects pass where complete ones are
 * asked for.
 */
const windowInfo = { title: "Plan", processName: "editor.exe" } as never;
const screenshot = { dataUrl: PICTURE } as never;

it("answers a question in writing in one piece", async () => {
  const ask = () =>
    runCopilotLlm(ctx, {
      workflow: "copilot",
      interaction: "oneShot",
      instruction: "What is this?",
      allowedDeliveries: ["insert", "display"],
    });
  // The leading space has to survive: blank text is refused, but text that is accepted comes back
  // untrimmed.
  cloud.script.answerNext({ content: " A plan.", delivery: "display" });
  expect(await ask()).toMatchObject({
    success: true,
    outputType: "display",
    content: " A plan.",
    llmDiagnostics: { httpStatus: 200, errorMessage: "" },
  });
  // A refusal comes back as a value, so the same await that gave an answer gives the failure
  // instead of rejecting.
  cloud.script.refuseNext({ path: "/v2/ai/text", status: 500, message: "Not today." });
  expect(await ask()).toMatchObject({ success: false, errorMessage: "Not today." });
});

describe("a typed question", () => {
  // A complete request; the overrides are spread last, so a test names only the fields it is
  // about.
  const ask = (more: Partial<CopilotChatSubmitRequest> = {}) =>
    shell.invoke("copilot-chat-submit", {
      sessionId: 3,
      editedTranscript: " What is this? ",
      screenshotDataUrl: PICTURE,
      screenshots: [screenshot],
      windowInfo,
      selectedText: { text: "the plan", available: true, truncated: false },
      conversationHistory: [
        { role: "user", text: "Hi" },
        { role: "assistant", outputType: "paste", content: "Hello", errorMessage: null },
      ],
      historyContext: null,
      ...more,
    });

  it("is answered piece by piece, with all that came along, and remembered", async () => {
    cloud.script.answerNext({ content: "A plan.", deltas: ["A ", "plan."] });
    expect(await ask()).toEqual({ success: true });
    // Compares the whole input, so an extra field fails too. The instruction arrives trimmed, and
    // the earlier turn's "paste" has become the service's "insert".
    expect(cloud.received.texts.at(-1)?.input).toEqual({
      workflow: "copilot",
      interaction: "conversation",
      instruction: "What is this?",
      allowedDeliveries: ["display"],
      context: {
        app: { platform: "windows", processName: "editor.exe", windowTitle: "Plan" },
        editor: { selectedText: "the plan" },
        screen: { images: [{ mediaType: "image/*", data: PICTURE }] },
        conversation: [
          { role: "user", content: "Hi" },
          { role: "assistant", content: "Hello", delivery: "insert" },
        ],
        client: {},
      },
    });
    expect(deltas()).toEqual(["A ", "plan."]);
    const answer = { outputType: "paste", content: "A plan.", errorMessage: null };
    expect(lastResult()).toMatchObject({ sessionId: 3, success: true, ...answer });
    // The history keeps the question as it was typed, outer spaces included, although the service
    // got it trimmed.
    expect(history.getEntryById(lastEntry()?.id)).toMatchObject({
      mode: "copilot-chat",
      originalText: " What is this? ",
      finalText: "A plan.",
      screenshotBytes: null,
    });
  });

  // Both cases send the same recording details. Without earlier turns the entry takes the raw
  // transcript and its 900 ms; with earlier turns it takes the edited text and no duration.
  it.each([
    [true, { originalText: "um what", audioDurationMs: 900 }],
    [false, { originalText: "What is this?", audioDurationMs: null }],
  ])("is kept as it was said, when it was: %s", async (isFirst, kept) => {
    const historyContext = {
      startedAt: "2020-01-01T00:00:00.000Z",
      transcriptRaw: "um what",
      transcriptCleaned: "what",
      windowInfo: null,
      screenshotDataUrl: null,
      audio: null,
      audioDurationMs: 900,
    };
    const editedTranscript = "What is this?";
    cloud.script.answerNext({ content: "A plan." });
    await ask({
      editedTranscript,
      historyContext,
      ...(isFirst ? { conversationHistory: [] } : {}),
    });
    expect(lastEntry()).toMatchObject(kept);
  });

  it("is asked once more under a new token when the old one has run out", async () => {
    // The first attempt goes out with a token that no longer holds, so success here means that the
    // request was repeated.
    cloud.revokeApiTokens();
    cloud.script.answerNext({ content: "Yes." });
    expect(await ask()).toEqual({ success: true });
  });

  const failed = "Copilot couldn't finish. Your content was not changed. Try again.";
  // The third column is what the panel shows when that differs from the error returned and stored;
  // left out, it defaults to that error. Blank content is such a case: people get a general
  // sentence instead of the technical one.
  it.each<[breakIt: () => void, error: string, shown?: string]>([
    [() => cloud.script.answerNext({ error: { code: "x", message: "No model." } }), "No model."],
    [
      () => cloud.script.refuseNext({ path: "/v2/ai/text", status: 429, message: "Used up." }),
      "Used up.",
    ],
    [
      () => cloud.script.answerNext({ content: " " }),
      "No content returned by LLM copilot.",
      failed,
    ],
  ])(
    "ends with a sentence when it can't be answered (%#)",
    async (breakIt, error, shown = error) => {
      breakIt();
      expect(await ask()).toEqual({ success: false, error });
      expect(lastResult()).toMatchObject({ success: false, content: "", errorMessage: shown });
      expect(lastEntry()).toMatchObject({
        status: "error",
        errorMessage: error,
      });
    },
  );

  it("is answered for as long as words arrive", async () => {
    // Four pieces 29 seconds apart take nearly two minutes, far beyond the 30-second limit, and
    // still pass because each piece starts the wait anew. With gaps of 30 seconds the limit is
    // reached and the answer fails.
    answerSlowly(29_000);
    expect(await ask()).toEqual({ success: true });
    answerSlowly(30_000);
    expect(await ask()).toEqual({ success: false, error: "LLM request timed out." });
    expect(lastResult()?.errorMessage).toMatch(/^This is taking too long\./);
  });

  it("needs words", async () => {
    // Taken before asking, since earlier tests have left entries; the panel is told of the
    // failure, but the total must not grow.
    const { total } = history.listEntries();
    const error = "Copilot instruction is empty.";
    expect(await ask({ editedTranscript: "  " })).toEqual({ success: false, error });
    expect(lastResult()).toMatchObject({ success: false, errorMessage: error });
    expect(history.listEntries().total).toBe(total);
  });
});

describe("a spoken question", () => {
  // The batch stream accepts a question only under a session negotiated beforehand, so each ask
  // opens its own and passes on its id, token and request id.
  const openSession = () =>
    shell.invoke("execution-session-create", { task: "copilot", forceTransport: "batch" });
  const ask = async (more: Partial<CopilotBatchPanelStreamRequest> = {}) => {
    const { executionId, sessionToken, requestId } = await openSession();
    // The operation id is the same for every ask, so two at once collide and a cancel can name the
    // one that runs. The window details are copied into a new object, which leaves the shared
    // windowInfo untouched.
    return shell.invoke("copilot-batch-panel-stream", {
      operationId: "question",
      executionId,
      executionSessionToken: sessionToken,
      audioBuffer: new Uint8Array([1, 2, 3]),
      audioMimeType: "audio/ogg;codecs=opus",
      audioDurationMs: 812.9,
      requestId,
      startedAt: "",
      windowInfo: Object.assign({ contextStatus: { missing: ["selectedText"] } }, windowInfo),
      initialScreenshots: [screenshot],
      selectedText: null,
      contextSelection: { includeScreenshot: true },
      ...more,
    });
  };

  it("streams an answer that is to be read into one new session", async () => {
    const content = "It's a plan.";
    cloud.script.answerNext({ transcript: "what is it", content, deltas: ["It's", " a plan."] });
    const answer = { outputType: "display", content, llmOutput: content };
    const heard = { transcript: "what is it", model: "dev-cloud" };
    expect(await ask()).toMatchObject({ success: true, ...heard, ...answer });
    // The opening message carries 0 because the panel has not yet given an id; the pieces and the
    // result go to the 7 it returned.
    expect(panel.heard.map(([channel, { sessionId }]) => [channel, sessionId])).toEqual([
      ["panel-new-session", 0],
      ["panel-llm-delta", 7],
      ["panel-llm-delta", 7],
      ["panel-llm-result", 7],
    ]);
    expect(lastResult()).toMatchObject({ success: true, transport: "batch", ...answer });
    const { metadata, mimeType } = cloud.received.uploads.at(-1) ?? {};
    expect(mimeType).toBe("audio/ogg;codecs=opus");
    // The duration goes in as 812.9 and arrives as 812: the fraction is cut off, not rounded. What
    // the window details list as missing arrives under capture.
    expect(metadata).toMatchObject({
      audioDurationMs: 812,
      input: {
        allowedDeliveries: ["insert", "display"],
        context: {
          capture: { missing: ["selectedText"] },
          app: { windowTitle: "Plan" },
          screen: { images: [{ data: PICTURE }] },
        },
      },
    });
  });

  it.each([true, false])("takes the keyboard only if the engine lets it (%s)", async (isFree) => {
    // Holds for one call only, after which the engine says yes again for the tests that follow.
    askEngine.mockResolvedValueOnce({ ok: true, value: isFree });
    cloud.script.answerNext({ transcript: "what is it", content: "A plan." });
    await ask();
    const [, session] = panel.heard[0] ?? [];
    expect(session).toMatchObject({ deferPanelFocus: !isFree });
    // The engine is asked about the same request id that the panel's session was opened with.
    expect(askEngine).toHaveBeenLastCalledWith("openCopilotAnswer", [session?.requestId]);
  });

  it("leaves the panel alone when its answer is to be inserted", async () => {
    const transcript = "please write that we meet at ten";
    cloud.script.answerNext({ transcript });
    const answer = { outputType: "paste", content: "We meet at ten." };
    expect(await ask()).toMatchObject({ success: true, ...answer });
    // Not even a session may be opened, so the delivery has to be known before the panel is
    // touched.
    expect(panel.heard).toEqual([]);
  });

  it("can be cancelled in the middle of its answer, and asked again", async () => {
    // Fifty pieces 100 ms apart would take about five seconds, which leaves time to cancel while
    // the answer is still coming.
    cloud.script.pieceDelayMs = 100;
    const deltas = Array.from({ length: 50 }, () => "x");
    cloud.script.answerNext({ transcript: "why", content: "x", deltas });
    // Left without await on purpose: the steps below need this question to be still running.
    const answered = ask();
    await new Promise<void>((resolve) => {
      // The third message is the second piece, after the new session and the first piece, so the
      // answer has begun by then.
      panel.onMessage = () => panel.heard.length === 3 && resolve();
    });
    expect(await ask()).toMatchObject({ error: "Copilot batch stream is already active." });
    // The spaces around the id must not matter: it still finds the stream started as "question".
    const cancel = () =>
      shell.invoke("copilot-batch-panel-stream-cancel", { operationId: " question " });
    expect(await cancel()).toEqual({ success: true, cancelled: true });
    const error = "Copilot batch streaming was canceled or timed out.";
    // What was heard before the cancel is still handed back, while the panel gets a shorter
    // wording.
    expect(await answered).toEqual({ success: false, error, transcript: "why" });
    expect(lastResult()).toMatchObject({ sessionId: 7, success: false, errorMessage: "Canceled." });
    // Cancelling again is no failure, it just finds nothing to stop. The id is free by then, as
    // the next question shows.
    expect(await cancel()).toEqual({ success: true, cancelled: false });
    cloud.script.pieceDelayMs = 0;
    cloud.script.answerNext({ transcript: "why", content: "x" });
    expect(await ask()).toMatchObject({ success: true });
  });

  it("is answered for as long as words arrive", async () => {
    // The same limit as for a typed question, except that here the message opening the session
    // moves the clock as well.
    answerSlowly(29_000);
    expect(await ask()).toMatchObject({ success: true });
    answerSlowly(30_000);
    expect(await ask()).toMatchObject({ success: false });
    expect(lastResult()?.errorMessage).toMatch(/^This is taking too long\./);
  });

  it("says why the service refused", async () => {
    const retryAt = "2030-01-01T00:00:00.000Z";
    const reason = { code: "quota_exhausted", message: "Used up.", retryAt };
    // What was heard of the question may be all that is left of it.
    const transcript = "why";
    const refusal = { path: "/v2/ai/audio", status: 429, transcript: { text: transcript } };
    cloud.script.refuseNext({ ...refusal, ...reason });
    // Splits the reason the way the caller gets it: message becomes error, while code and retryAt
    // keep their names.
    const { message: error, ...why } = reason;
    expect(await ask()).toEqual({ success: false, error, status: 429, transcript, ...why });
    // The same reason, now scripted as the answer itself instead of an HTTP refusal, so the result
    // has no status, and no transcript was scripted.
    cloud.script.answerNext({ error: reason });
    expect(await ask()).toEqual({ success: false, error, ...why });
  });

  it.each([
    [{ audioBuffer: new Uint8Array() }, "Missing audio for Copilot batch streaming."],
    [{ executionSessionToken: "a..c" }, "Missing negotiated Copilot batch execution session."],
  ])("isn't sent half (%#)", async (more, error) => {
    // An equal count afterwards shows that both checks come before any audio is uploaded.
    const { length } = cloud.received.uploads;
    expect(await ask(more)).toEqual({ success: false, error });
    expect(cloud.received.uploads).toHaveLength(length);
  });
});
