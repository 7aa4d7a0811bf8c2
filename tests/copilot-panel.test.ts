/*
 * Drives the copilot panel in a real page and checks what its user sees, hears, types and copies,
 * while a scripted host plays the application around it. One stage serves the whole run, and a
 * test opens a page of its own on it. Messages go into the page by `script.send`, calls of the
 * page are looked up in `script.calls`, and prepared answers stand in for what the host would
 * reply. The usual path is: open the panel, start a session by its number, send the question by
 * keyboard, stream pieces under the same number and finish with the whole text. As pages draw in
 * their own time, expectations mostly poll, and a fixed wait stands where nothing is meant to
 * happen.
 */
import { AxeBuilder } from "@axe-core/playwright";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { PanelInitPayload, PanelLlmResult } from "../src/shared/copilot/panel-messages.ts";
import { buildPanelInitPayload } from "../src/shared/copilot/panel-payloads.ts";
import { EMPTY_ACTIVE_WINDOW } from "../src/shared/native/active-window-info.ts";
import { hearChanges } from "./accessibility.ts";
import { answerRequest, createPageStage } from "./scripted-main-page.ts";

/**
 * A data URL, so that a thumbnail can be drawn without the page asking a server for it.
 */
const PICTURE = "data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=";
/**
 * The window that counts as the active one. Its `hwnd` equals the one that `source` takes out of
 * "window:7:0", so both describe the same window, and "7" is where an answer is typed later.
 */
const NOTES = { hwnd: "7", title: "Minutes", processName: "Notes.exe", pid: 4 };

/**
 * Takes the window's data out of two strings: "window:7:0" gives the hwnd "7", and "Minutes -
 * Notes" gives the title "Minutes" and the app "Notes". A name without " - " would leave `appName`
 * undefined.
 */
const source = (id: string, name: string) => {
  const [windowTitle, appName] = name.split(" - ");
  const hwnd = id.split(":")[1];
  return { id, name, hwnd, appName, windowTitle, appIconDataUrl: "", thumbnailDataUrl: PICTURE };
};

/**
 * What the host replies, by the name of the member called. `openPanel` lays a test's own answers
 * over these at the top level only, so an override replaces the whole answer of a member and has
 * to be complete.
 */
const ANSWERS = {
  copilotRepositoryCommand: { success: true, snapshot: { tabOrder: [], tabsById: {} } },
  copilotPanelTabsSave: { success: true },
  // Somebody who has used it before.
  copilotPanelTabsLoad: { tabOrder: ["old"] },
  getActiveWindowInfo: NOTES,
  captureSelectedText: { status: "empty", windowInfo: NOTES, sourceIdentity: "hwnd:7" },
  getDesktopSources: [
    source("window:7:0", "Minutes - Notes"),
    source("window:8:0", "Inbox - Mail"),
  ],
  captureDesktopSourceThumbnail: {
    sourceId: "",
    thumbnailDataUrl: PICTURE,
    reason: "",
    message: "",
  },
  // As to somebody who is signed out: the tests open their sessions themselves.
  copilotChatOpenPanel: null,
  writeClipboard: { success: true },
  overlayAction: { success: true, actionId: "" },
};

/**
 * Set before the first test and shared by them all. It stays undefined if the setup fails, which
 * is why the closing asks for it with `?.`.
 */
let stage: Awaited<ReturnType<typeof createPageStage>>;
beforeAll(async () => {
  stage = await createPageStage("copilot-panel");
});
afterAll(() => stage?.close());

/** The panel as the controller's side sees it. */
async function openPanel(answers: object = {}, platform = "win32") {
  // Later keys win, so the answers of a test come after the defaults. The viewport's 500 by 420
  // pixels are what the tests on positions reckon with.
  const page = await stage.open({
    answers: { ...ANSWERS, ...answers },
    platform,
    context: { viewport: { width: 500, height: 420 } },
  });
  // `evaluate` hands over a single argument, so name and payload travel as a pair. Both are
  // serialised on the way: a payload can hold data, but no functions of the test.
  const send = (member: string, payload: unknown) =>
    page.evaluate(([name, value]) => script.send(name, value), [member, payload] as const);
  const answer = { transport: "request", success: true, outputType: "paste", errorMessage: null };
  // This button shows that the panel is drawn. It appears without a session only for somebody with
  // stored tabs, so `openPanel` doesn't suit a test that answers `copilotPanelTabsLoad` with null.
  await page.getByRole("button", { name: "New question" }).waitFor();
  return {
    page,
    send,
    // The number comes after the spread, so it wins over one that the built payload may bring.
    openSession: (sessionId: number, payload: Partial<PanelInitPayload> = {}) =>
      send("onPanelNewSession", { ...buildPanelInitPayload(payload, "tab"), sessionId }),
    // A piece holds only the new text, not all the text so far.
    stream: (sessionId: number, text: string) =>
      send("onPanelLlmDelta", { sessionId, text, transport: "request" }),
    // `result` comes last, so a test can change any default, as with `outputType: "display"` in
    // place of "paste". The content is the whole answer and takes the place of what was streamed.
    finish: (sessionId: number, content: string, result: Partial<PanelLlmResult> = {}) =>
      send("onPanelLlmResult", { ...answer, sessionId, content, ...result }),
    // A recorded call is its member's name followed by its arguments. The name is cut off, so one
    // call with the single argument 1 comes back as `[[1]]`, and no call as `[]`.
    callsOf: (name: string) =>
      page.evaluate(
        (wanted) => script.calls.filter(([member]) => member === wanted).map(([, ...args]) => args),
        name,
      ),
  };
}

/**
 * Gives null where the focused element has no `aria-label`, which is the case for the tabs.
 */
const focusedName = (page: Page) =>
  page.evaluate(() => document.activeElement?.getAttribute("aria-label"));

/** Sends what stands in the input, once that has the keys. */
async function pressEnter(page: Page): Promise<void> {
  // The pattern fits "Question" as well as "Follow-up question". A key goes to whatever has the
  // focus at that moment, so without this wait Enter could land on a button or nowhere.
  await expect.poll(() => focusedName(page)).toMatch(/question/i);
  await page.keyboard.press("Enter");
}

it("draws nothing for somebody who never asked, until they do", async () => {
  // Null instead of a stored list stands for no use so far. The page is opened by hand here,
  // because `openPanel` would wait for a button that doesn't come.
  const answers = { ...ANSWERS, copilotPanelTabsLoad: null };
  const page = await stage.open({ answers });
  const send = (member: string, payload: unknown) =>
    page.evaluate(([name, value]) => script.send(name, value), [member, payload] as const);
  const readyCalls = () =>
    page.evaluate(() => script.calls.filter(([member]) => member === "panelSignalReady").length);
  // The first signal comes although nothing is drawn yet.
  await expect.poll(readyCalls).toBe(1);
  await send("onIndicatorState", { phase: "recording", mode: "transcription" });
  // There is no event to wait for when nothing should appear, so the page gets some time to do it
  // wrongly.
  await page.waitForTimeout(300);
  expect(await page.getByRole("button").count()).toBe(0);

  const session = { ...buildPanelInitPayload({ transcriptCleaned: "Why?" }, "tab"), sessionId: 1 };
  await send("onPanelNewSession", session);
  // The first session makes the panel signal once more that it is ready. The session is then sent
  // twice again under the same number, and all three together must give one tab.
  await expect.poll(readyCalls, { timeout: 10_000 }).toBe(2);
  // One that was on its way, and the same again.
  await send("onPanelNewSession", session);
  await send("onPanelNewSession", session);
  expect(await page.getByRole("tab").allInnerTexts()).toEqual(["Why?"]);
  await page.close();
});

it("has an answer read out once, when it is whole and its user is there", async () => {
  const panel = await openPanel();
  const { page } = panel;
  // A handle to a list that goes on growing in the page. It has to be read anew with `jsonValue`
  // for each look.
  const heard = await hearChanges(page);
  const setInFront = (isInFront: boolean) =>
    page.evaluate((value) => {
      // The page asks `document.hasFocus` whether somebody is there, so replacing it is enough to
      // send the user away. Only the return is also told by an event, as a page that waits would
      // otherwise not ask again.
      document.hasFocus = () => value;
      if (value) dispatchEvent(new Event("focus"));
    }, isInFront);
  // Asks and has the answer come in pieces, then whole. The whole text is the pieces joined, so
  // the end brings no new words, and the pauses let the page draw in between.
  const answer = async (pieces: string[]) => {
    await page.keyboard.type("Why?");
    await pressEnter(page);
    for (const piece of pieces) {
      await panel.stream(1, piece);
      await page.waitForTimeout(50);
    }
    await panel.finish(1, pieces.join(""), { outputType: "display" });
  };
  await panel.openSession(1);
  await expect.poll(() => focusedName(page)).toBe("Question");

  // Three pieces, one of them with markup, must be heard as a single text without the asterisks.
  await answer(["Two ", "of **them** ", "are late."]);
  await expect.poll(() => heard.jsonValue()).toEqual(["Two of them are late."]);

  // While the user is away the count has to stay at one. The finished answer is kept and is heard
  // on the return.
  await setInFront(false);
  await answer(["The rent ", "is there twice."]);
  await page.waitForTimeout(500);
  expect(await heard.jsonValue()).toHaveLength(1);
  await setInFront(true);
  await expect.poll(() => heard.jsonValue()).toHaveLength(2);
  expect((await heard.jsonValue())[1]).toBe("The rent is there twice.");

  // The same words as before, but a new answer: it must be heard too, so comparing texts alone
  // wouldn't do to prevent repeats.
  await answer(["The rent ", "is there twice."]);
  await expect.poll(() => heard.jsonValue()).toHaveLength(3);

  // This session brings its answer along, with nothing streamed before it.
  const initialAssistantTurn = { outputType: "display" as const, content: "It opens a chat." };
  await panel.openSession(2, { transcriptCleaned: "Spoken", initialAssistantTurn });
  await expect.poll(() => heard.jsonValue()).toHaveLength(4);
  // Selects the whole page as a user would. Splitting at the answer gives two parts only if it
  // occurs exactly once, so text kept for reading out must not be selected along with the visible
  // one.
  const selected = await page.evaluate(() => {
    getSelection()?.selectAllChildren(document.body);
    return String(getSelection());
  });
  expect(selected.split("It opens a chat.")).toHaveLength(2);

  // Session 2 is open, so this answer isn't seen yet. It may be heard only when its tab is chosen.
  await panel.finish(1, "It ends behind another chat.");
  // The first click brings the waiting answer. The other two go back to chats that were already
  // heard and must add nothing, so the list ends at five entries, of which the last three are
  // compared.
  for (const name of ["Why?", "Spoken", "Why?"]) {
    await page.getByRole("tab", { name }).click();
    await page.waitForTimeout(500);
  }
  expect((await heard.jsonValue()).slice(2)).toEqual([
    "The rent is there twice.",
    "It opens a chat.",
    "It ends behind another chat.",
  ]);
  await page.close();
});

it("takes two questions by the keyboard alone", async () => {
  const panel = await openPanel();
  const { page } = panel;
  await panel.openSession(1);
  // One call with the session's number: the panel reports a session as applied once.
  expect(await panel.callsOf("panelSessionApplied")).toEqual([[1]]);

  await expect.poll(() => focusedName(page)).toBe("Question");
  await page.keyboard.type("Why?");
  await page.keyboard.press("Shift+Enter");
  await page.keyboard.type("Tell me.");
  // An input method confirms a word.
  await page.evaluate(() =>
    document.activeElement?.dispatchEvent(
      new KeyboardEvent("keydown", { key: "Enter", isComposing: true, bubbles: true }),
    ),
  );
  // Neither Shift+Enter nor the Enter of an input method has sent anything. The first has put a
  // line break into the question, which shows as "\n" in the text submitted below.
  expect(await panel.callsOf("copilotChatSubmit")).toHaveLength(0);
  await page.keyboard.press("Enter");
  expect(await panel.callsOf("copilotChatSubmit")).toMatchObject([
    [{ editedTranscript: "Why?\nTell me.", sessionId: 1 }],
  ]);
  // The next one is typed while the answer comes, and waits for its end.
  await expect.poll(() => focusedName(page)).toBe("Follow-up question");
  await page.keyboard.type("And ");
  // The bold text is cut in the middle of its word and typing goes on between the pieces, so
  // drawing an answer may neither take the focus nor drop a letter.
  await panel.stream(1, "Be**cau");
  await page.keyboard.type("how");
  await panel.stream(1, "se**");
  await page.keyboard.press("Enter");
  // Looks only in the form that has the focus, and only for CSS animations, so a transition
  // doesn't count. Without such a form the result is undefined, not false, and the test would fail
  // too.
  const isTurning = () =>
    document
      .querySelector("form:has(:focus)")
      ?.getAnimations({ subtree: true })
      .some((animation) => animation instanceof CSSAnimation);
  expect(await page.evaluate(isTurning)).toBe(false);
  // Typed after Enter: the waiting question stays open to changes, and "And how?" is what is sent
  // in the end.
  await page.keyboard.type("?");
  await page.locator("strong", { hasText: "cause" }).waitFor();
  const input = page.getByRole("textbox");
  // Measured while the answer still runs and compared after its end, so that the input doesn't
  // jump under somebody who is typing.
  const place = await input.boundingBox();
  await panel.finish(1, "Be**cause** so.");
  await expect.poll(() => focusedName(page)).toBe("Follow-up question");
  // What goes with the waiting question is in sight, and was before the answer's end.
  expect(await page.getByRole("button", { name: "Add context" }).isVisible()).toBe(true);
  expect(await input.boundingBox()).toEqual(place);
  // One bold word, not two: the whole answer has replaced the pieces. The submit count below stays
  // at one, as the end of an answer doesn't send the waiting question by itself.
  expect(await page.locator("strong").count()).toBe(1);
  expect(await panel.callsOf("copilotChatSubmit")).toHaveLength(1);

  // Type and Copy come first, then what belongs to the input.
  const order: unknown[] = [];
  for (let step = 0; step < 4; step += 1) {
    await page.keyboard.press("Tab");
    order.push(await focusedName(page));
  }
  expect(order).toEqual(["Type into app", "Copy", "Start dictation", "Send message"]);
  await page.getByRole("button", { name: "Type into app" }).press("Enter");
  // The text goes out with its markup as it was received, and to the window that was active, with
  // the hwnd "7" of `NOTES`.
  expect(await panel.callsOf("copilotChatTypeResult")).toEqual([
    [{ text: "Be**cause** so.", hwndCandidates: ["7"], hwnd: "7" }],
  ]);
  await page.getByRole("button", { name: "Copy" }).press("Enter");
  await page.getByRole("button", { name: "Copied!" }).waitFor();

  await input.focus();
  await page.keyboard.press("Enter");
  const questions = await panel.callsOf("copilotChatSubmit");
  // The first argument of the second call. `toMatchObject` ignores further fields but compares the
  // length of arrays, so the history holds exactly the first question and its answer.
  expect(questions[1]?.[0]).toMatchObject({
    editedTranscript: "And how?",
    conversationHistory: [{ text: "Why?\nTell me." }, { content: "Be**cause** so." }],
  });
  await page.close();
});

it("offers no typing where no other window can be brought to the front", async () => {
  const panel = await openPanel({}, "linux");
  const { page } = panel;
  // A window to type into is given, so the missing button can only come from the platform.
  const windowInfo = { ...EMPTY_ACTIVE_WINDOW, ...NOTES };
  await panel.openSession(1, { transcriptCleaned: "Why?", windowInfo });
  await pressEnter(page);
  await panel.finish(1, "Because.");
  // Copy stands among the same actions. Waiting for it first keeps the count of zero from passing
  // merely because nothing is drawn yet.
  await page.getByRole("button", { name: "Copy" }).waitFor();
  expect(await page.getByRole("button", { name: "Type into app" }).count()).toBe(0);
  await page.close();
});

it("takes a double click on its microphone for one press, which leaves a half-written question alone", async () => {
  const panel = await openPanel();
  const { page } = panel;
  await panel.openSession(1, { transcriptCleaned: "Compare the two letters and" });
  // The text is unfinished, so neither of the two clicks may submit it. The array below has one
  // entry, so a second start or a stop after it would not match.
  await page.getByRole("button", { name: "Start dictation" }).dblclick();
  await expect
    .poll(() => panel.callsOf("overlayAction"))
    .toMatchObject([[{ type: "start_transcription" }]]);
  expect(await panel.callsOf("copilotChatSubmit")).toEqual([]);
  await page.close();
});

it("closes one chat for a double click", async () => {
  const panel = await openPanel();
  const { page } = panel;
  for (const sessionId of [1, 2, 3]) {
    await panel.openSession(sessionId, { transcriptCleaned: `Chat ${sessionId}` });
  }
  await page.getByRole("tab", { name: "Chat 1" }).click();
  // The second click falls on the same spot after the first has removed the chat, and whatever
  // moved there must not be closed with it.
  await page.getByRole("button", { name: "Close Chat 1" }).dblclick();
  expect(await page.getByRole("tab").allInnerTexts()).toEqual(["Chat 2", "Chat 3"]);
  await page.close();
});

it("keeps a growing answer below its question until the user scrolls", async () => {
  const panel = await openPanel();
  const { page } = panel;
  await panel.openSession(1, { transcriptCleaned: "A\nlong\nquestion\nof\nmany\nlines" });
  await pressEnter(page);
  // A blank line after each sentence makes it a paragraph, so 10 of them already overfill a
  // viewport of 420 pixels.
  const lines = (count: number) => "One more line of the answer.\n\n".repeat(count);
  await panel.stream(1, `First words.\n\n${lines(10)}`);
  // The distance of the answer's start from the top of the viewport, rounded so that fractions of
  // a pixel don't matter. An element that isn't drawn counts as 0.
  const top = async () => Math.round((await page.getByText("First words.").boundingBox())?.y ?? 0);
  const pinned = await top();
  // Playwright reads line breaks as spaces when it looks for text, so "long question" finds two
  // lines of the question.
  const question = await page.getByRole("log").getByText("long question").boundingBox();
  expect(pinned).toBeGreaterThan((question?.y ?? 0) + (question?.height ?? 0));
  expect(pinned).toBeLessThan(220);
  // The answer grows by 30 paragraphs, yet its start stays exactly where it was.
  await panel.stream(1, lines(30));
  expect(await top()).toBe(pinned);
  // Unfolds the rest of the long question, which pushes the answer down.
  await page.getByRole("button", { name: "More" }).click();
  await expect.poll(top).toBeGreaterThan(pinned);

  const area = page.getByRole("log");
  await area.hover();
  // From here on the user has scrolled. The short wait lets the movement end, so that `read` is a
  // resting place, and the next pieces must not move it.
  await page.mouse.wheel(0, 100);
  await expect.poll(top).toBeLessThan(pinned + 40);
  await page.waitForTimeout(200);
  const read = await top();
  await panel.stream(1, lines(30));
  await page.waitForTimeout(100);
  expect(await top()).toBe(read);

  const distanceToEnd = () =>
    area.evaluate((log) => log.scrollHeight - log.clientHeight - log.scrollTop);
  // Going to the end by the button makes the panel follow the answer again. Scroll positions can
  // be fractions, hence less than 2 pixels instead of 0.
  await page.getByRole("button", { name: "Scroll to latest message" }).click();
  await panel.stream(1, lines(30));
  await expect.poll(distanceToEnd).toBeLessThan(2);
  await page.close();
});

it("shows an answer in which nothing loads and no click leads away", async () => {
  const panel = await openPanel();
  const { page } = panel;
  const requests: string[] = [];
  // Listens only after the panel has loaded, so its own files aren't among the requests and the
  // list can be expected to be empty.
  page.on("request", (request) => requests.push(request.url()));
  // Blank lines between the parts keep each a block of its own, which the definitions of the
  // reference and the footnote need.
  const answer = [
    "See [the note](#note), [a script](javascript:alert(1)) and [a page](https://example.com/a#b).",
    "![A chart](https://example.com/chart.png) <img src='https://example.com/raw.png'>",
    "With [a reference][1] and a footnote[^1].",
    "[1]: https://example.com/reference",
    "[^1]: It says more.",
  ].join("\n\n");
  await panel.openSession(1, { initialAssistantTurn: { outputType: "display", content: answer } });
  // The target of a link is readable as text beside its words, and clicking it does nothing
  // either.
  await page.getByText("https://example.com/a#b").click();
  for (const words of [
    "the note",
    "a script",
    "a page",
    "A chart",
    "a reference",
    "It says more.",
  ]) {
    await page.getByText(words, { exact: false }).first().click();
  }
  await page.getByRole("log").getByText("(https://example.com/reference)").waitFor();
  // Links and pictures are shown without the elements that would load or lead somewhere. The `$`
  // in the next pattern also rules out a jump to "#note", which makes no request.
  expect(await page.locator("a, main img").count()).toBe(0);
  expect(page.url()).toMatch(/copilot-panel\.html$/);
  expect(requests).toEqual([]);
  await page.close();
});

it("copies nothing that a terminal would obey out of a selected answer", async () => {
  const { page, openSession } = await openPanel();
  // Two control characters in a harmless-looking line. In a terminal, escape followed by "[201~"
  // ends a bracketed paste, after which the rest counts as typed.
  const content = "ls -l\u0003\u001b[201~rm notes";
  await openSession(1, { initialAssistantTurn: { outputType: "display", content } });
  const copied = await page.evaluateHandle(() => {
    const texts: unknown[] = [];
    // The event bubbles up to the window last, so this reads what the page's own handlers have put
    // on the clipboard.
    addEventListener("copy", (event) => texts.push(event.clipboardData?.getData("text/plain")));
    return texts;
  });
  // The new session takes the focus to its input, which may come in between.
  const copy = async () => {
    await page.getByRole("log").getByText("rm notes").selectText();
    await page.keyboard.press("Control+C");
    // The last copy counts, as earlier rounds of the poll may have been made with the selection
    // lost. Only the control characters are gone in the end, and "[201~" stays as plain text.
    return (await copied.jsonValue()).at(-1);
  };
  await expect.poll(copy).toBe("ls -l[201~rm notes");
  await page.close();
});

it("shows what it can't format as it was written, line by line", async () => {
  const restored = { role: "assistant", outputType: "display", errorMessage: null };
  const old = { tabId: "old", phase: "result", transcriptRaw: "Old" };
  // A list nested 1600 deep, in a chat restored at the start. Its last line has to appear, and the
  // panel has to remain usable for a new session.
  const conversationHistory = [{ ...restored, content: `${"- ".repeat(1600)}\nstored` }];
  const snapshot = { tabOrder: ["old"], tabsById: { old: { ...old, conversationHistory } } };
  const panel = await openPanel({ copilotRepositoryCommand: { success: true, snapshot } });
  const { page } = panel;
  await page.getByText("stored").waitFor();

  await panel.openSession(1, { transcriptCleaned: "Why?" });
  await pressEnter(page);
  await page.evaluate(() => {
    // Keeps the real method and throws for texts that begin with "Fragile" alone, so the rest of
    // the page goes on working while drawing that one answer fails.
    const { replace } = String.prototype as { replace: (...change: unknown[]) => string };
    Object.assign(String.prototype, {
      replace(this: string, ...change: unknown[]) {
        if (this.startsWith("Fragile")) throw new Error("Nobody thought of this.");
        return replace.apply(this, change);
      },
    });
  });
  const answer = page.getByRole("log").locator("[data-turn=assistant-1] > :first-child");
  // Each pair is an answer and the lines it must show, joined by "|". The first two are formatted:
  // `<br>` in the table's cell splits "rent<br>light" into two lines. The single tildes strike
  // nothing out. From the deep quote on, the answer appears as written, so even `**words**` keeps
  // its asterisks.
  for (const [content, lines] of [
    ["Best wishes,\nAnn\n\n- one\n  more\n- *two*\nlines", "Best wishes,|Ann|one|more|two|lines"],
    ["|Today|\n|-|\n|rent<br>light|", "Today|rent|light"],
    ["5~10 minutes, or 10~20", "5~10 minutes, or 10~20"],
    [`> ${">".repeat(3000)}\ndeep`, `> ${">".repeat(3000)}|deep`],
    [`**words**\n${"a*".repeat(2000)}`, `**words**|${"a*".repeat(2000)}`],
    ["Fragile\n**words**", "Fragile|**words**"],
  ] as const) {
    // The same session is finished again and again, and each content replaces the one before in
    // the same turn.
    await panel.finish(1, content);
    // Runs of line breaks become one "|", so the space between blocks doesn't matter, only which
    // text stands on which line.
    const readLines = async () => (await answer.innerText()).split(/\n+/).join("|");
    await expect.poll(readLines).toBe(lines);
  }
  await page.close();
});

it("keeps its tabs when a chat can't be shown, and shows that again", async () => {
  const panel = await openPanel();
  const { page } = panel;
  const initialAssistantTurn = { outputType: "display" as const, content: "Readable." };
  await panel.openSession(1, { transcriptCleaned: "First", initialAssistantTurn });
  await panel.openSession(2, { transcriptCleaned: "Second" });
  await pressEnter(page);
  // An object where a string belongs, cast to get past the type check, makes this chat impossible
  // to draw. The other tab must still open.
  await panel.finish(2, {} as string);
  const showAgain = page.getByRole("button", { name: "Show it again" });
  await showAgain.waitFor();
  await page.getByRole("tab", { name: "First" }).click();
  await page.getByText("Readable.").waitFor();
  await page.getByRole("tab", { name: "Second" }).click();
  // The content is still the same, so this attempt fails as well. The button must keep the focus,
  // or somebody without a mouse would have to look for it again.
  await showAgain.press("Enter");
  await expect.poll(() => showAgain.evaluate((it) => it === document.activeElement)).toBe(true);
  // Now the content can be drawn, and Enter on the focused button is enough to show it. The focus
  // then moves on to the input, since the button is gone.
  await panel.finish(2, "Readable too.");
  await page.keyboard.press("Enter");
  await page.getByText("Readable too.").waitFor();
  await expect.poll(() => focusedName(page)).toBe("Follow-up question");
  await page.close();
});

it("keeps the open chat when its list of the others can't be shown", async () => {
  const tabOrder = ["a", "b", "c", "d"];
  const tabsById = Object.fromEntries(
    tabOrder.map((tabId) => [
      tabId,
      { tabId, phase: "review", transcriptInput: tabId, updatedAt: 1 },
    ]),
  );
  const snapshot = { activeTabId: "a", tabOrder, tabsById };
  const { page } = await openPanel({ copilotRepositoryCommand: { success: true, snapshot } });
  // Replaced only after the panel is drawn. Showing the dates in the list then throws, while the
  // open chat is already there.
  await page.evaluate(() => {
    Date.prototype.toLocaleDateString = () => {
      throw new Error("No such language.");
    };
  });
  await page.getByRole("button", { name: "Open conversation history" }).click();
  await page.getByRole("button", { name: "Show it again" }).waitFor();
  // The text of the active chat "a" is still in the input, so the failure is limited to the part
  // around the tabs.
  expect(await page.getByRole("textbox").inputValue()).toBe("a");
  await page.getByRole("button", { name: "Close", exact: true }).waitFor();
  await page.getByRole("button", { name: "Show it again" }).click();
  // `exact` is needed, since a name is otherwise matched in part and "a" occurs in many.
  await page.getByRole("tab", { name: "a", exact: true }).waitFor();
  await page.close();
});

it("keeps three chats in reach and the others in a menu", async () => {
  const panel = await openPanel();
  const { page } = panel;
  for (const sessionId of [1, 2, 3, 4]) {
    const initialAssistantTurn = { outputType: "display" as const, content: "Yes." };
    await panel.openSession(sessionId, {
      transcriptCleaned: `Chat ${sessionId}`,
      initialAssistantTurn,
    });
  }
  const tabs = () => page.getByRole("tab").allInnerTexts();
  // The fourth session takes the last place, that of Chat 3, which was open before it. The others
  // stay where they were.
  expect(await tabs()).toEqual(["Chat 1", "Chat 2", "Chat 4"]);
  await panel.finish(1, "News.");
  await page.getByRole("tab", { name: "Chat 1 Unread response" }).waitFor();
  // From the last tab the arrow goes round to the first and selects it. The focus is then on a
  // tab, which has no `aria-label`, hence null.
  await page.getByRole("tab", { name: "Chat 4" }).press("ArrowRight");
  await expect.poll(() => focusedName(page)).toBe(null);
  expect(await page.getByRole("tab", { selected: true }).innerText()).toBe("Chat 1");

  // Four chats less three tabs leave one. The chat chosen there takes the place of the selected
  // tab, so Chat 3 stands where Chat 1 was.
  await page.getByRole("button", { name: "Open conversation history, 1 items" }).click();
  await page.getByRole("menuitem", { name: "Chat 3" }).click();
  await expect.poll(tabs).toEqual(["Chat 3", "Chat 2", "Chat 4"]);

  await page.getByRole("button", { name: "Clear other chats" }).click();
  await page.getByText("remove 3 other chats").waitFor();
  await page.getByRole("button", { name: "Clear chats" }).click();
  await expect.poll(tabs).toEqual(["Chat 3"]);
  await expect.poll(() => focusedName(page)).toBe("Follow-up question");

  // With the last chat closed its button is gone as well. Enter without any other step must still
  // lead to an empty question with the focus in its input.
  await page.getByRole("button", { name: "Close Chat 3" }).click();
  await page.keyboard.press("Enter");
  await expect.poll(() => focusedName(page)).toBe("Question");
  await page.close();
});

it("shows each chat where it was left", async () => {
  const panel = await openPanel();
  const { page } = panel;
  // Long enough to scroll in both chats. The position of 300 belongs to Chat 2 alone: Chat 1 shows
  // 0, and going back restores 300.
  const content = "One more line of the answer.\n\n".repeat(40);
  for (const sessionId of [1, 2]) {
    const initialAssistantTurn = { outputType: "display" as const, content };
    const transcriptCleaned = `Chat ${sessionId}`;
    await panel.openSession(sessionId, { transcriptCleaned, initialAssistantTurn });
  }
  const scrolled = () => page.getByRole("log").evaluate(({ scrollTop }) => scrollTop);
  await page.getByRole("log").hover();
  await page.mouse.wheel(0, 300);
  await expect.poll(scrolled).toBe(300);
  await page.getByRole("tab", { name: "Chat 1" }).click();
  await expect.poll(scrolled).toBe(0);
  await page.getByRole("tab", { name: "Chat 2" }).click();
  await expect.poll(scrolled).toBe(300);
  await page.close();
});

it("never loses the keys while pictures are chosen", async () => {
  const panel = await openPanel();
  const { page } = panel;
  await panel.openSession(1, { transcriptCleaned: "Which?" });
  // With no answer prepared, the requests stay open until `answerRequest` settles them by their
  // index. That gives the test time to look at the focus while a picture is being taken.
  await page.evaluate(() => delete script.answers.captureDesktopSourceThumbnail);
  await page.getByRole("button", { name: "Add context" }).press("Enter");
  const pressed = () => page.evaluate(() => document.activeElement?.textContent);
  // The index counts the requests of the whole test: 0 and 1 for the two choices here, 2 and 3 for
  // refreshing both, 4 for refreshing one. The second press must therefore neither make a request
  // nor undo the choice.
  for (const [index, name] of ["Mail Inbox", "Notes Minutes"].entries()) {
    await page.getByRole("button", { name }).press("Enter");
    await page.waitForTimeout(100);
    // A second press while the first is at work.
    await page.keyboard.press("Enter");
    const picture = { ...ANSWERS.captureDesktopSourceThumbnail };
    await answerRequest(page, "captureDesktopSourceThumbnail", index, picture);
    await page.getByText(`${index + 1}/6 screenshots selected`).waitFor();
    // The button's text has no space between app and title, so "Mail Inbox" is read as
    // "MailInbox".
    expect(await pressed()).toBe(name.replace(" ", ""));
  }
  const { captureDesktopSourceThumbnail: picture } = ANSWERS;
  await page.getByRole("button", { name: "Refresh all screenshots" }).press("Enter");
  await page.waitForTimeout(100);
  // The button must stay focused while its work is under way; one that was disabled or replaced
  // meanwhile would lose the keys.
  expect(await focusedName(page)).toBe("Refresh all screenshots");
  for (const index of [2, 3]) {
    await answerRequest(page, "captureDesktopSourceThumbnail", index, picture);
  }
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Refresh Mail" }).press("Enter");
  await page.waitForTimeout(100);
  expect(await focusedName(page)).toBe("Refresh Mail");
  await answerRequest(page, "captureDesktopSourceThumbnail", 4, picture);
  // The pressed button vanishes together with its picture, so the focus has to be passed on to the
  // input.
  await page.getByRole("button", { name: "Remove Mail" }).press("Enter");
  await expect.poll(() => focusedName(page)).toBe("Question");
  await page.close();
});

it("lets nothing that comes late disturb whoever is at work in it", async () => {
  const panel = await openPanel();
  const { page } = panel;
  await panel.openSession(1, { transcriptCleaned: "Which one?" });
  await expect.poll(() => focusedName(page)).toBe("Question");
  // Puts the caret before the text. Were it moved by the message that follows, "Rob" and "in, "
  // would not join to "Robin, " at the start.
  await page.keyboard.press("Home");
  // The system says once more that the panel is in front.
  await panel.send("onPanelFocusInput", {});
  await page.waitForTimeout(100);
  await page.keyboard.type("Rob");
  // The answer to what was asked aloud before.
  await panel.openSession(2, {
    startedAt: new Date(0).toISOString(),
    transcriptCleaned: "Is it long?",
    initialAssistantTurn: { outputType: "display", content: "No." },
  });
  await page.getByRole("tab", { name: "Is it long? Unread response" }).waitFor();
  await page.waitForTimeout(100);
  await page.keyboard.type("in, ");
  const input = page.getByRole("textbox");
  expect(await input.inputValue()).toBe("Robin, Which one?");

  const picker = page.getByRole("dialog", { name: "Add context" });
  await page.getByRole("button", { name: "Add context" }).click();
  await picker.waitFor();
  await panel.send("onPanelFocusInput", {});
  const transcript = "Or both?";
  // Dictated words arrive while the picker is open. They are added at the end of the question
  // after a space, and the picker stays open for the choice below.
  await panel.send("onPanelTranscriptionDone", { source: "copilot-panel", transcript });
  await page.waitForTimeout(300);
  expect(await input.inputValue()).toBe("Robin, Which one? Or both?");
  await page.getByRole("button", { name: "Notes Minutes" }).click();
  await page.getByText("1/6 screenshots selected").waitFor();

  // A press while the picker fades is one all the same.
  const state = await page.evaluate(async () => {
    const rows = document.querySelectorAll<HTMLElement>("[role=dialog] button");
    const close = new KeyboardEvent("keydown", { key: "Escape", bubbles: true });
    document.activeElement?.dispatchEvent(close);
    await Promise.resolve();
    for (const row of rows) if (row.textContent.includes("Inbox")) row.click();
    return rows[0]?.closest<HTMLElement>("[role=dialog]")?.dataset.state;
  });
  // Makes sure that the click really fell into the closing, not before it. The picture must be
  // there all the same.
  expect(state).toBe("closed");
  await page.getByRole("button", { name: "Preview Mail" }).waitFor();
  await picker.waitFor({ state: "hidden" });

  // A question from elsewhere opens a chat of its own, and what was open belongs to the last one.
  await page.getByRole("button", { name: "Add context" }).click();
  await picker.waitFor();
  await panel.openSession(3, { transcriptCleaned: "Another" });
  await expect.poll(() => focusedName(page)).toBe("Question");
  await picker.waitFor({ state: "hidden" });
  await page.close();
});

it("keeps all buttons in reach however many pictures go with a question", async () => {
  const panel = await openPanel();
  const { page } = panel;
  // Six is the full number that the picker counts to, and more than fit side by side.
  const initialScreenshots = Array.from({ length: 6 }, (_, index) => ({
    sourceId: `window:${index}`,
    name: "",
    type: "window" as const,
    appName: `Application ${index}`,
    windowTitle: "",
    hwnd: null,
    appIconDataUrl: "",
    dataUrl: PICTURE,
  }));
  // Checks the left and right edges against the viewport's width of 500 pixels. A button that
  // isn't drawn counts as out of sight.
  const isInSight = async (name: string) => {
    const button = await page.getByRole("button", { name }).boundingBox();
    return !!button && button.x > 0 && button.x + button.width < 500;
  };
  await panel.openSession(1, { transcriptCleaned: "Which?", initialScreenshots });
  expect(await isInSight("Send message")).toBe(true);
  expect(await isInSight("Remove Application 5")).toBe(false);
  await page.getByRole("button", { name: "Preview Application 0" }).hover();
  // A plain wheel turn, up and down, has to move the row of pictures sideways, since many mice
  // have no other.
  await page.mouse.wheel(0, 2000);
  await expect.poll(() => isInSight("Remove Application 5")).toBe(true);
  await page.getByRole("button", { name: "Send message" }).click();
  await panel.finish(1, "The third.");
  await expect.poll(() => focusedName(page)).toBe("Follow-up question");
  await page.getByRole("textbox").click();
  // The pictures stay with the chat for the next question and show again once the input is used.
  await page.getByRole("button", { name: "Preview Application 5" }).waitFor();
  expect(await isInSight("Send message")).toBe(true);
  await page.close();
});

it("looks at no window before it was opened, also with chats of last time", async () => {
  const old = { tabId: "old", title: "Old", phase: "result", transcriptRaw: "Old" };
  const snapshot = { activeTabId: "old", tabOrder: ["old"], tabsById: { old } };
  const panel = await openPanel({ copilotRepositoryCommand: { success: true, snapshot } });
  await panel.page.getByRole("tab", { name: "Old" }).waitFor();
  // Waking up from sleep must not be a reason to look at windows either, as long as no session was
  // opened.
  await panel.send("onPowerEvent", { type: "suspend" });
  await panel.send("onPowerEvent", { type: "resume", wakeRecoveryCompleted: true });
  await panel.page.waitForTimeout(100);
  expect(await panel.callsOf("getActiveWindowInfo")).toEqual([]);
  expect(await panel.callsOf("getDesktopSources")).toEqual([]);
  await panel.openSession(1);
  // The counterpart: the first session does ask for the window, so the empty lists above aren't
  // empty merely because such calls go unrecorded.
  await expect.poll(() => panel.callsOf("getActiveWindowInfo")).not.toEqual([]);
  await panel.page.close();
});

it("has nothing that bars anybody, with the picker and the dialog open too", async () => {
  const panel = await openPanel();
  const { page } = panel;
  // Gives the rule and the HTML of the elements concerned, so that a failing comparison names
  // them. Legacy mode spares axe the extra blank page in which it would otherwise gather its
  // results.
  const findings = async () => {
    // The order of the keyboard is given by numbers: from the input to the answer's actions.
    const { violations } = await new AxeBuilder({ page })
      .setLegacyMode()
      .disableRules(["tabindex"])
      .analyze();
    return violations.map(({ id, nodes }) => [id, nodes.map(({ html }) => html)]);
  };
  await panel.openSession(1, { transcriptCleaned: "First" });
  await panel.openSession(2, { transcriptCleaned: "Why?" });
  expect(await findings()).toEqual([]);
  await pressEnter(page);
  // A heading, a list, code and a table in one answer, so that each kind of block is checked.
  await panel.finish(2, "# So\n\n- one\n- two\n\n```\ncode\n```\n\n|a|b|\n|-|-|\n|1|2|");
  await page.getByRole("textbox").click();
  expect(await findings()).toEqual([]);

  await page.getByRole("button", { name: "Add context" }).click();
  await page.getByRole("button", { name: "Notes Minutes" }).click();
  await page.getByRole("button", { name: "Mail Inbox" }).click();
  await page.getByText("2/6 screenshots selected").waitFor();
  // Lets the fading end, as colours measured halfway would give a wrong contrast.
  await page.waitForTimeout(200);
  expect(await findings()).toEqual([]);
  // The picker has to be closed first, so that the dialog is checked by itself.
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Clear other chats" }).click();
  await page.waitForTimeout(200);
  expect(await findings()).toEqual([]);
  await page.close();
});
