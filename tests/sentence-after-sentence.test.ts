/*
 * Speaks sentences in close succession into a running application and checks that their texts are
 * written in the order of speech, whatever the order of the cloud's answers. Each test chooses a
 * transport, clears the text, starts a fresh count of voice sessions in the main page and scripts
 * the cloud before it speaks. Holding the key then goes by that count, so the numbers passed start
 * at 1 in each test. Results are read from the desktop's text, the history, the overlay's toasts
 * or the clipboard. All tests share one run, so whatever a test holds down, opens or replaces it
 * has to undo.
 */
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { CLOUD_PATHS } from "../src/shared/cloud/protocol.ts";
import type { HistoryListItem } from "../src/shared/history/history-records.ts";
import { type DictationRun, startDictation, useTransport } from "./harness/dictation.ts";
import { openTerminal } from "./harness/open-program.ts";
import { waitFor } from "./harness/start-shell.ts";

// People dictate in a stream: they let go, and press again at once.

/** What is said, for how long, how soon the next one follows, and how late the service answers. */
const SENTENCES = [
  { text: "The first train leaves at six.", spokenMs: 1300, pauseMs: 50, answerMs: 2500 },
  { text: "Yes.", spokenMs: 400, pauseMs: 400, answerMs: 200 },
  { text: "Robin has the second key.", spokenMs: 1300, pauseMs: 100, answerMs: 1500 },
  { text: "Nobody told the gardener yet.", spokenMs: 1300, pauseMs: 250, answerMs: 100 },
  { text: "We need four more chairs.", spokenMs: 1300, pauseMs: 150, answerMs: 3000 },
  { text: "The soup was far too salty.", spokenMs: 1300, pauseMs: 50, answerMs: 50 },
];
const TEXTS = SENTENCES.map(({ text }) => text);
const SPOKEN_MS = 1300;

let run: DictationRun;
beforeAll(async () => {
  run = await startDictation();
});
afterAll(() => run?.stop());

/** Each voice session that has begun to record, once. */
const WATCH_SESSIONS = `(() => {
  globalThis.heard = [];
  api.onEngineStateChanged(({ voiceSession }) => {
    const { phase, sessionId } = voiceSession?.active ?? {};
    if (phase === "recording" && !heard.includes(sessionId)) heard.push(sessionId);
  });
})()`;

/** However long a busy machine takes to listen. */
const untilRecording = (count: number) =>
  waitFor("the recording", () => run.tovrin.inPage<boolean>("main", `heard.length >= ${count}`));

/**
 * `count` is the number of sessions begun since WATCH_SESSIONS ran, this one included. The time
 * runs from the start of the recording, not from the press, so a slow start doesn't shorten the
 * sentence. It returns at the release, without waiting for the text.
 */
async function speakHolding(count: number, spokenMs = SPOKEN_MS): Promise<void> {
  await run.press();
  await untilRecording(count);
  await delay(spokenMs);
  await run.release();
}

/**
 * Leaves the comparison to words and order: whether a space or a line break parts two sentences
 * makes no difference.
 */
const withoutSpaces = (text: string) => text.replaceAll(/\s/g, "");

const readHistory = async () =>
  (await run.tovrin.inPage<{ items: HistoryListItem[] }>("main", "api.listHistory({})")).items;

/** `known`: how many entries the history had before. */
const readNewEntries = (count: number, known: number) =>
  waitFor("the history", async () => {
    const items = await readHistory();
    // With 5 entries known and 3 wanted, it waits for 8 and returns the first three, newest first.
    return items.length >= known + count && items.slice(0, count);
  });

/**
 * Waits for enough text, not for the right text: sentences in the wrong order then fail at once
 * with both texts in view, instead of running into the time limit.
 */
async function expectText(texts: readonly string[]): Promise<void> {
  const { desktop } = run;
  const wanted = withoutSpaces(texts.join(""));
  // Kept outside the wait so that its message, a function for this reason, can show the last text
  // read.
  let text = "";
  await waitFor(
    () => `every sentence; there is: ${text}`,
    async () => {
      text = (await desktop.readText()).text;
      return withoutSpaces(text).length >= wanted.length;
    },
  );
  expect(withoutSpaces(text)).toBe(wanted);
}

async function expectInOrder(texts: readonly string[], known: number): Promise<void> {
  await expectText(texts);
  const entries = await readNewEntries(texts.length, known);
  // The history begins with the newest entry, so it is turned round to compare with the order of
  // speech.
  expect(entries.map(({ finalText }) => finalText?.trim()).reverse()).toEqual(texts);
}

it.each(["realtime", "batch"] as const)(
  "writes every sentence once and in order, however soon the next one is spoken (%s)",
  async (transport) => {
    await useTransport(run, transport);
    await run.desktop.clearText();
    await run.tovrin.inPage("main", WATCH_SESSIONS);
    const known = (await readHistory()).length;
    // Queued in the order of speech, but with uneven delays: the first answer takes 2500 ms and
    // the second 200 ms, so the second text can be ready while the first is still awaited.
    for (const { answerMs, text } of SENTENCES) {
      run.cloud.script.answerNext({ transcript: text, content: text, delayMs: answerMs });
    }
    for (const [index, { pauseMs, spokenMs }] of SENTENCES.entries()) {
      // Sessions are counted from 1, the index from 0. The next press follows after as little as
      // 50 ms, without any wait for the text before.
      await speakHolding(index + 1, spokenMs);
      await delay(pauseMs);
    }
    await expectInOrder(TEXTS, known);
  },
);

it("asks a question between two dictations, and a slip of the key changes nothing", async () => {
  const { cloud, desktop, press, release, tovrin } = run;
  await useTransport(run, "realtime");
  await desktop.clearText();
  await tovrin.inPage("main", WATCH_SESSIONS);
  const known = (await readHistory()).length;
  const [before = "", answer = "", after = ""] = TEXTS;
  cloud.script.answerNext({ transcript: before, content: before, delayMs: 3000 });
  // For the question, the spoken words and the text to be written differ: the history and the
  // document are expected to hold `content`.
  cloud.script.answerNext({ transcript: "who has it", content: answer, delivery: "insert" });
  cloud.script.answerNext({ transcript: after, content: after });
  await speakHolding(1);
  // The slip: 80 ms, with no recording awaited. Three answers are queued for three utterances, so
  // a slip that used one up would shift the others.
  await press();
  await delay(80);
  await release();
  await delay(400);
  // The chord is let go at once and the recording goes on without it. That is why the question is
  // ended below by another short press, which must not count as a recording: the next hold is
  // awaited as the third.
  await desktop.keyDown("ctrl", "super", "c");
  await desktop.keyUp("c", "super", "ctrl");
  await untilRecording(2);
  await delay(SPOKEN_MS);
  await press();
  await release();
  await delay(400);
  await speakHolding(3);
  await expectInOrder([before, answer, after], known);
});

it("hears the hold that follows a hands-free sentence which the mouse has ended", async () => {
  const { cloud, desktop, tovrin } = run;
  await useTransport(run, "realtime");
  await desktop.clearText();
  await tovrin.inPage("main", WATCH_SESSIONS);
  const known = (await readHistory()).length;
  const [first = "", second = ""] = TEXTS;
  cloud.script.answerNext({ transcript: first, content: first, delayMs: 4000 });
  cloud.script.answerNext({ transcript: second, content: second });
  // Hands-free: the keys are up again before the sentence is spoken.
  await desktop.keyDown("ctrl", "super", "space");
  await desktop.keyUp("space", "super", "ctrl");
  await untilRecording(1);
  await delay(SPOKEN_MS);
  // Ends the sentence by a command to the engine, with no key involved. The hold follows directly,
  // while the first answer is still up to 4 seconds away.
  await tovrin.inPage("main", `api.invokeEngine("toggleRecording", ["transcription"])`);
  await speakHolding(2);
  await expectInOrder([first, second], known);
});

async function seeToast(words: string): Promise<void> {
  // The last thing seen, for the message if the toast never comes.
  let shown = "";
  const missed = () => `the toast "${words}"; there is: ${shown}`;
  await waitFor(missed, async () => {
    shown = await run.tovrin.inPage<string>(
      "overlay",
      `(({ dataset, innerText }) => dataset.phase + " " + innerText)(
        document.querySelector(".overlay-root"))`,
    );
    // The phase stands in front of the words, as in "toast 3 sentences", so the same words in
    // another phase of the pill don't count.
    return shown.startsWith("toast ") && shown.includes(words);
  });
}

it("tells once of all that failed, and writes them before what is spoken next", async () => {
  const { cloud, desktop, tovrin } = run;
  await useTransport(run, "batch");
  await desktop.clearText();
  await tovrin.inPage("main", WATCH_SESSIONS);
  const known = (await readHistory()).length;
  // One refusal for each of the three sentences spoken next.
  cloud.script.refuseNext({ path: CLOUD_PATHS.audio, status: 503, times: 3 });
  for (const count of [1, 2, 3]) {
    await speakHolding(count);
    await delay(400);
  }
  await seeToast("3 sentences");
  // Turned into the order of speech, so that an index here is also the index in TEXTS.
  const failed = (await readNewEntries(3, known)).reverse();
  const { answerTo } = cloud.script;
  // Answers by request, not by turn, since the order in which the tries arrive isn't given. The
  // three delays are 900, 600 and 300 ms, so the last sentence is ready first and the order must
  // be restored. What is spoken anew matches no entry: the index is -1, and it gets the closing
  // text at once.
  cloud.script.answerTo = (requestId) => {
    const index = failed.findIndex((entry) => requestId.includes(entry.requestId));
    const text = TEXTS[index] ?? "And this came last.";
    return { transcript: text, content: text, delayMs: index < 0 ? 0 : 900 - 300 * index };
  };
  // The same array goes on growing as uploads arrive, so its length now marks where the new tries
  // begin.
  const { uploads } = cloud.received;
  const understood = uploads.length;
  await tovrin.inPage("overlay", `document.querySelector(".overlay-toast-button").click()`);
  await run.press();
  await untilRecording(4);
  // What is said now waits for them, but not for as long as a busy machine may take to begin.
  const untilTriedAgain = waitFor("the other tries", () => uploads.length >= understood + 3);
  // The key stays down until both are over: a sentence of normal length, and the start of all
  // three tries.
  await Promise.all([untilTriedAgain, delay(SPOKEN_MS)]);
  await run.release();
  await expectText([...TEXTS.slice(0, 3), "And this came last."]);
  // Puts back the function found above, because the tests below use the same script.
  cloud.script.answerTo = answerTo;
});

it("gives up the sentence that all wait for, and writes the one that is ready", async () => {
  const { cloud, desktop, tovrin } = run;
  await useTransport(run, "realtime");
  await desktop.clearText();
  await tovrin.inPage("main", WATCH_SESSIONS);
  const [hanging = "", ready = ""] = TEXTS;
  // The second text is soon ready but has to wait behind this one, for longer than the test means
  // to last. Only cancelling can free it.
  cloud.script.answerNext({ transcript: hanging, content: hanging, delayMs: 40_000 });
  cloud.script.answerNext({ transcript: ready, content: ready });
  await speakHolding(1);
  await speakHolding(2);
  // Time for the second answer to arrive, so that a text is really waiting when the first is given
  // up.
  await delay(2000);
  const { id } = await tovrin.window("overlay");
  await tovrin.shell.hover(id, ".overlay-pill");
  await delay(300);
  await tovrin.shell.click(id, `[data-overlay-action="cancel"]`);
  await expectText([ready]);
});

it("writes nothing that is given up while it waits for a key to be released", async () => {
  const { cloud, desktop, tovrin } = run;
  await useTransport(run, "realtime");
  await desktop.clearText();
  await tovrin.inPage("main", WATCH_SESSIONS);
  // A mark on the clipboard: if the text given up were still put there, the comparison further
  // down would show it.
  await tovrin.inPage("main", `api.writeClipboard("copied before")`);
  const [unwanted = "", wanted = ""] = TEXTS;
  cloud.script.answerNext({ transcript: unwanted, content: unwanted, delayMs: 500 });
  cloud.script.answerNext({ transcript: wanted, content: wanted });
  const { id } = await tovrin.window("overlay");
  const readPhase = () =>
    tovrin.inPage<string>("overlay", `document.querySelector(".overlay-root").dataset.phase`);
  await speakHolding(1);
  // Held from before the answer comes, shift keeps the finished text from being written, which
  // leaves a moment to cancel it.
  await desktop.keyDown("shift");
  const isReady = `document.body.innerText.includes("Pasting")`;
  await waitFor("the text to be ready", () => tovrin.inPage<boolean>("overlay", isReady));
  await tovrin.shell.hover(id, ".overlay-pill");
  await tovrin.shell.click(id, `[data-overlay-action="cancel"]`);
  const [entry] = await waitFor(
    "the history, with the key still held",
    async () => {
      const items = await readHistory();
      // The text is kept in the history although it was never written; its entry only carries the
      // status of an error.
      return items[0]?.finalText === unwanted && items;
    },
    3000,
  );
  expect(entry).toMatchObject({ status: "error", errorMessage: "Recording canceled." });
  await waitFor("the pill to rest", async () => (await readPhase()) === "idle", 1000);
  await desktop.keyUp("shift");
  // Half a second for a late write to show itself now that the key no longer holds it back.
  await delay(500);
  expect(await tovrin.shell.clipboardText()).toBe("copied before");
  expect(await readPhase()).toBe("idle");
  // A further sentence proves that the cancelled one blocks nothing; only the new text may be in
  // the document.
  await speakHolding(2);
  await expectText([wanted]);
});

it("writes a text once the menu is closed that would have taken its keys", async () => {
  const { cloud, desktop, tovrin } = run;
  await useTransport(run, "realtime");
  await desktop.clearText();
  await tovrin.inPage("main", WATCH_SESSIONS);
  const [text = ""] = TEXTS;
  cloud.script.answerNext({ transcript: text, content: text, delayMs: 1000 });
  await speakHolding(1);
  await desktop.keyDown("Menu");
  await desktop.keyUp("Menu");
  // The answer comes after 1000 ms, so by now the text has been ready for a while and only the
  // open menu holds it back.
  await delay(2500);
  expect((await desktop.readText()).text).toBe("");
  await desktop.keyDown("Escape");
  await desktop.keyUp("Escape");
  await expectText([text]);
});

it("tells where each sentence is that wasn't written, once nobody speaks any more", async () => {
  const { cloud, desktop, tovrin } = run;
  await useTransport(run, "batch");
  await desktop.clearText();
  await tovrin.inPage("main", WATCH_SESSIONS);
  const [onClipboard = "", written = ""] = TEXTS;
  // The refusal meets the first sentence's upload, so the two queued answers go to the second and
  // the third.
  cloud.script.refuseNext({ path: CLOUD_PATHS.audio, status: 503 });
  cloud.script.answerNext({ transcript: onClipboard, content: onClipboard, delayMs: 500 });
  cloud.script.answerNext({ transcript: written, content: written });
  await speakHolding(1);
  await seeToast("Retry");
  await speakHolding(2);
  // For as long as it takes to believe that the key is stuck.
  await desktop.keyDown("shift");
  await seeToast("Transcription copied");
  await desktop.keyUp("shift");
  await speakHolding(3);
  await expectText([written]);
  // Both notices have to come back after the third sentence is written. The two waits run side by
  // side, so one toast with both or two in turn will do.
  await Promise.all([seeToast("Retry"), seeToast("Transcription copied")]);
  expect((await tovrin.shell.clipboardText()).trim()).toBe(onClipboard);
});

it("writes nothing into the window to which its user has gone on", async () => {
  const { cloud, desktop, tovrin } = run;
  await useTransport(run, "realtime");
  await desktop.clearText();
  await tovrin.inPage("main", WATCH_SESSIONS);
  const [text = ""] = TEXTS;
  // Two seconds leave time to open the terminal first, so that another window is in front when the
  // text arrives.
  cloud.script.answerNext({ transcript: text, content: text, delayMs: 2000 });
  await speakHolding(1);
  await delay(200);
  const terminal = openTerminal(desktop);
  try {
    await seeToast("Transcription copied");
    expect(terminal.readText()).toBe("");
  } finally {
    // Closed even if an expectation fails, since the desktop is shared by the whole run.
    terminal.close();
  }
});
