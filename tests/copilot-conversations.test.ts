/*
 * Drives the copilot panel with keys, clicks and page scripts, and checks what its chats survive
 * and how it handles answers. `ask` types into whatever has the focus, so a test must first bring
 * it to an input; `openQuestion` does that for a new chat. The tests share one cloud and one home
 * folder, and the chats add up from test to test, so the expected counts hold only in the written
 * order. `start` replaces `tovrin`, which the helpers look up at each call, so they work on after
 * a restart.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type DevCloud, startDevCloud } from "../dev/cloud/server.ts";
import { signIn } from "./harness/dictation.ts";
import { keepOutOfLogs } from "./harness/private-texts.ts";
import { waitFor } from "./harness/start-shell.ts";
import { startTovrin, type TovrinRun } from "./harness/start-tovrin.ts";

/** Between the last change and the moment when it is in the file. */
const SAVED_MS = 1000;

let cloud: DevCloud;
let home: string;
let tovrin: TovrinRun;

/**
 * With the same home folder again, a new run finds the chats of the one before. The awaited line
 * tells that the panel can be used.
 */
async function start(): Promise<void> {
  tovrin = startTovrin({ home, env: { TOVRIN_CLOUD_BASE_URL: cloud.baseUrl } });
  await tovrin.waitForLine('"stage":"copilot-panel-warm-started"');
}

beforeAll(async () => {
  cloud = await startDevCloud({ port: 0 });
  home = mkdtempSync(join(tmpdir(), "tovrin-copilot-"));
  await start();
  await signIn(tovrin);
});
afterAll(async () => {
  await tovrin?.stop();
  await cloud?.stop();
  rmSync(home, { recursive: true, force: true });
});

const inPanel = <Answer>(code: string) => tovrin.inPage<Answer>("copilot-panel", code);

/** The open conversation, its questions and answers in turn. */
const read = () =>
  inPanel<string[]>(
    `[...document.querySelectorAll("[data-turn]")].map(
      (turn) => turn.querySelector("p, div").innerText.trim())`,
  );
const readTabs = () =>
  inPanel<string[]>(`[...document.querySelectorAll("[role=tab]")].map((tab) => tab.innerText)`);

/**
 * The inputs are told apart by label: "Question" in a new chat, "Follow-up question" once it has a
 * turn.
 */
const waitForFocus = (input: string) =>
  waitFor(`the input "${input}" to have the keys`, () =>
    inPanel<boolean>(`document.activeElement?.ariaLabel === ${JSON.stringify(input)}`),
  );

async function press(code: string): Promise<void> {
  const { id } = await tovrin.window("copilot-panel");
  await tovrin.shell.keyDown(id, code);
  await tovrin.shell.keyUp(id, code);
}

/** Types into whatever has the keys, and sends once the last answer is complete. */
async function ask(question: string): Promise<void> {
  // Registered before it is typed, so that the question is known as private from its first letter
  // on.
  keepOutOfLogs(question);
  await tovrin.shell.type((await tovrin.window("copilot-panel")).id, question);
  await waitFor("the end of the last answer", () =>
    inPanel<boolean>(`!document.querySelector("main[aria-busy=true]")`),
  );
  await press("Enter");
}

/**
 * The last turn may still be the question itself, so `text` should be something that the question
 * doesn't contain, as in "You asked: and of the fifth".
 */
const waitForAnswer = (text: string) =>
  waitFor(`the answer "${text}"`, async () => (await read()).at(-1)?.includes(text));

async function openQuestion(): Promise<void> {
  await inPanel(`document.querySelector('[aria-label="New question"]').click()`);
  await waitForFocus("Question");
}

it("answers two typed questions, and the second knows the first", async () => {
  await tovrin.inPage("main", `document.getElementById("tab-copilot").click()`);
  // `some` stops at the first button, since the callback returns true, so one button is clicked.
  // With no button yet it gives false, and `waitFor` tries again.
  await waitFor("the button that opens the panel", () =>
    tovrin.inPage<boolean>(
      "main",
      `[...document.querySelectorAll("#view-copilot button")].some((button) => {
        button.click();
        return true;
      })`,
    ),
  );
  await waitFor("the panel", async () => (await tovrin.window("copilot-panel")).visible);
  await waitForFocus("Question");
  await ask("what is the meeting about");
  await waitForFocus("Follow-up question");
  expect((await read())[0]).toBe("what is the meeting about");
  await ask("and who else is coming");
  // The two earlier turns are the first question and its answer.
  await waitForAnswer("Earlier turns: 2");

  expect(cloud.received.texts.at(-1)?.input.context?.conversation).toMatchObject([
    { role: "user", content: "what is the meeting about" },
    { role: "assistant" },
  ]);
  const askedTexts = "api.listHistory({}).then(({ items }) => items.map((it) => it.originalText))";
  // The history lists the newest request first, so the second question leads.
  await expect
    .poll(() => tovrin.inPage<string[]>("main", askedTexts))
    .toEqual(["and who else is coming", "what is the meeting about"]);
  // The window has stood open all the time.
  const countChats = `document.querySelector("#view-dictation").textContent.split("copilot chat").length - 1`;
  await waitFor(
    "both among the recent requests",
    async () => (await tovrin.inPage<number>("main", countChats)) === 2,
  );
});

it("has every chat again after a crash of the application, and answers in an old one", async () => {
  // Together with the chat of the test above, these two new ones make the three tabs expected
  // below.
  for (const question of ["where is the second room", "when does the third train leave"]) {
    await openQuestion();
    await ask(question);
    await waitForAnswer("What came with");
  }
  const tabs = await readTabs();
  expect(tabs).toHaveLength(3);
  // SIGKILL leaves no time for a last save, so the latest change must be in the file by now.
  await delay(SAVED_MS);
  tovrin.process.kill("SIGKILL");
  // The old process has to be gone before a new one starts on the same home folder.
  await tovrin.exited;

  await start();
  await waitFor("the stored chats", async () => (await readTabs()).length === 3);
  expect(await readTabs()).toEqual(tabs);
  // The first tab holds the oldest chat, with two questions and two answers, hence the four
  // earlier turns below. Answering in it must not change the order of the tabs.
  await inPanel(`document.querySelectorAll("[role=tab]")[0].click()`);
  await inPanel(`document.querySelector('[aria-label="Follow-up question"]').focus()`);
  await ask("is it still on");
  await waitForAnswer("Earlier turns: 4");
  expect(await readTabs()).toEqual(tabs);
  await inPanel(`document.querySelectorAll("[role=tab]")[1].click()`);
  expect(await read()).toHaveLength(2);
  // These lines belong to the run started above, since `start` replaced `tovrin`.
  expect(tovrin.lines.filter((line) => line.includes("[security]"))).toEqual([]);
});

it("keeps what was typed just before the application quits", async () => {
  await openQuestion();
  keepOutOfLogs("half a question about trains");
  const { id } = await tovrin.window("copilot-panel");
  await tovrin.shell.type(id, "half a question about trains");
  // No wait for `SAVED_MS` here, unlike before the kill: quitting itself has to write the draft.
  await tovrin.stop();
  await start();
  await waitFor("the half-written question", () =>
    inPanel<boolean>(`[...document.querySelectorAll("textarea")].some(
      ({ value }) => value === "half a question about trains")`),
  );
});

it("brings the whole answer after its page crashed in the middle of it", async () => {
  // With 100 ms between the pieces, the crash comes while the answer is still on its way.
  cloud.script.pieceDelayMs = 100;
  await openQuestion();
  await ask("tell me of the fourth floor");
  await waitForAnswer("What came");
  await tovrin.shell.crash((await tovrin.window("copilot-panel")).id);
  // Page code fails while the page is down. The second callback turns that into false, so the wait
  // goes on until the tabs are back.
  await waitFor("the page to be back", () =>
    readTabs().then(
      ({ length }) => length > 0,
      () => false,
    ),
  );
  await waitForFocus("Follow-up question");
  // These words come later in the answer than "What came", so finding them shows that the rest
  // arrived after the crash.
  await waitForAnswer("Missing: nothing");
  cloud.script.pieceDelayMs = 0;
  await ask("and of the fifth");
  await waitForAnswer("You asked: and of the fifth");
});

it("loads and opens nothing that stands in an answer, and goes on", async () => {
  const address = `${cloud.baseUrl}/from-an-answer`;
  const content = [
    `See [the note](#note), [a script](javascript:location.reload()) and [a page](${address}#end).`,
    `![A chart](${address}.png) <img src="${address}.gif"> <script>location.reload()</script>`,
  ].join("\n\n");
  cloud.script.answerNext({ content, delivery: "display" });
  // The addresses opened so far are the measure: the list must be the same at the end.
  const opened = await tovrin.shell.openedAddresses();
  await openQuestion();
  await ask("what do the notes say");
  await waitForAnswer("A chart");
  const { id } = await tovrin.window("copilot-panel");
  // The old mark is removed first, so that the selector fits one element. Ancestors come before
  // their descendants in the list, so `findLast` gives the innermost element with these words, and
  // the click lands on the link or picture text itself.
  for (const words of ["the note", "a script", "a page", "A chart"]) {
    await inPanel(`(() => {
      document.querySelector("[data-wanted]")?.removeAttribute("data-wanted");
      const parts = [...document.querySelectorAll("[data-turn=assistant-1] *")];
      parts.findLast(({ textContent }) => textContent.includes("${words}")).dataset.wanted = "";
    })()`);
    await tovrin.shell.click(id, "[data-wanted]");
  }
  await tovrin.shell.click(id, "[aria-label='Follow-up question']");
  // A second question that knows two earlier turns shows that the page was not reloaded or led
  // elsewhere by the clicks. Its answer and its saving also leave time for a stray request to
  // arrive.
  await ask("and what else do they say");
  await waitForAnswer("Earlier turns: 2");
  const readFile = () =>
    readFileSync(join(home, ".config/Tovrin-Desktop-Dev/copilot-repository.json"), "utf8");
  await waitFor("the question to be saved", () => readFile().includes("and what else do they say"));
  // The beginning of the path covers the page, the ".png" and the ".gif" at once.
  const loaded = cloud.received.requests.filter(({ path }) => path.startsWith("/from-an-answer"));
  expect([loaded, await tovrin.shell.openedAddresses()]).toEqual([[], opened]);
});

const LINE = "Some *words* of a `long` answer, and a [link](https://example.com/#a).\n";

it.each([
  ["answer", `${LINE}\n`, 0.15],
  // It is read anew as a whole whenever it grows.
  ["list", `- ${LINE}`, 0.4],
])("draws on while a long %s streams in, and keeps its start in sight", async (_, part, limit) => {
  keepOutOfLogs(LINE);
  const content = part.repeat(220);
  // The `s` flag lets the dot take line breaks too, so the pieces of up to 41 characters join to
  // the whole content. A line is longer than that, so pieces often end in the middle of its
  // markup. For the plain answer, 220 parts of 72 characters make 387 pieces.
  cloud.script.answerNext({
    content,
    delivery: "display",
    deltas: content.match(/.{1,41}/gs) ?? [],
  });
  cloud.script.pieceDelayMs = 20;
  await openQuestion();
  // Both cases run in the same page. The two arrays start empty each time, but the frame loop and
  // the observer are set up once; a second loop would count the same time twice.
  await inPanel(`(() => {
    globalThis.pauses = [];
    globalThis.longTasks = [];
    if (globalThis.isWatched) return;
    globalThis.isWatched = true;
    let last = performance.now();
    const look = (now) => {
      pauses.push(now - last);
      last = now;
      requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
    new PerformanceObserver((list) => longTasks.push(...list.getEntries()))
      .observe({ type: "longtask" });
  })()`);
  await ask("tell me everything about it");
  await waitFor(
    "the answer to be complete",
    () => inPanel<boolean>(`!document.querySelector("main[aria-busy=true]")`),
    60_000,
  );
  const { longTasks, pauses, top } = await inPanel<{
    longTasks: number[];
    pauses: number[];
    top: number;
  }>(`({
    longTasks: longTasks.map(({ duration }) => duration),
    pauses,
    top: document.querySelector("[data-turn=assistant-1]").getBoundingClientRect().top,
  })`);
  expect(top).toBeLessThan(200);
  // The longest pause is printed for the reader and not tested, as it depends on how busy the
  // machine is.
  const longest = Math.round(Math.max(...pauses));
  console.info(`${pauses.length} frames, the longest pause between two of them ${longest} ms`);
  // A machine that does much else may draw a frame late; the page itself must not hold them up.
  const sum = (times: number[]) => times.reduce((total, time) => total + time, 0);
  // The pauses add up to the whole time watched. Long tasks of 1200 ms within 10,000 ms give 0.12,
  // which is under the limit of 0.15 for the plain answer; the list may take up to 0.4.
  const busyShare = sum(longTasks) / sum(pauses);
  expect(busyShare, `tasks of ${longTasks.map(Math.round)} ms`).toBeLessThan(limit);
});
