import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import type { ScriptedAnswer } from "../dev/cloud/scripted.ts";
import type { V2Context } from "../src/shared/cloud/protocol.ts";
import type { HistoryListItem } from "../src/shared/history/history-records.ts";
import { type DictationRun, startDictation, useTransport } from "./harness/dictation.ts";
import { keepOutOfLogs } from "./harness/private-texts.ts";
import { type Recording, speakSentences } from "./harness/spoken-dictation.ts";
import { waitFor } from "./harness/start-shell.ts";

const FIRST_LINE = "Dear Robin, the garden is ready.";
const SELECTED = "Bring your yellow boots.";

const QUESTION = speakSentences(["what is on my screen"]);

const folder = mkdtempSync(join(tmpdir(), "tovrin-questions-"));
const home = join(folder, "home");
const microphone = join(folder, "microphone.wav");
let run: DictationRun;

beforeAll(async () => {
  keepOutOfLogs("the meeting starts at ten");
  writeFileSync(microphone, QUESTION.wav);
  run = await startDictation({
    home,
    platform: "win32",
    sentence: "what is on my screen",
    microphone: `${microphone}%noloop`,
  });
  run.cloud.script.pieceDelayMs = 40;
});
afterAll(async () => {
  await run?.stop();
  rmSync(folder, { recursive: true });
});

const strike = async (...keys: string[]) => {
  await run.desktop.keyDown(...keys);
  await delay(50);
  await run.desktop.keyUp(...keys.toReversed());
};

const pillShows = (phase: string) =>
  run.tovrin.inPage<boolean>(
    "overlay",
    `document.querySelector(".overlay-root")?.dataset.phase === ${JSON.stringify(phase)}`,
  );

/** Asks with the copilot's chord, and stops with the hotkey. */
async function ask(recording: Recording, inTheMiddle: () => unknown = () => {}): Promise<void> {
  writeFileSync(microphone, recording.wav);
  // Nobody is so quick as to ask again while the last answer is still being put away.
  await waitFor("the pill to rest", () => pillShows("idle"));
  await strike("ctrl", "super", "c");
  await waitFor("the pill to show that it listens", () => pillShows("recording"));
  await delay(recording.durationMs / 2);
  await inTheMiddle();
  await delay(recording.durationMs / 2);
  await strike("ctrl", "super");
}

const conversation = () =>
  run.tovrin.inPage<string>(
    "copilot-panel",
    `document.querySelector('[role="log"]')?.innerText ?? ""`,
  );

/** How many conversations the panel has opened for somebody. */
const sessionCount = () =>
  run.tovrin.lines.filter((line) => line.includes("panel-session-applied accepted")).length;

/** What the panel says to a question once it has all of it, and in how many steps it grew. */
async function readAnswer(askNow: () => Promise<void>): Promise<{ text: string; steps: number }> {
  const before = sessionCount();
  await askNow();
  await waitFor("the panel to open", () => sessionCount() > before);
  const seen = new Set<number>();
  let shown = "";
  const explain = () => `the end of the answer; what stands in the panel is ${shown}`;
  const text = await waitFor(explain, async () => {
    shown = await conversation();
    seen.add(shown.length);
    return /Missing: (\w+, )*\w+$/m.test(shown) && shown;
  });
  return { text, steps: seen.size };
}

const isFreeToAsk = () =>
  run.tovrin.inPage<boolean>(
    "copilot-panel",
    `Boolean(document.activeElement?.form?.querySelector('[type="submit"]:enabled'))`,
  );

/** Asks, and waits until the panel shows the first words. */
async function askForLongAnswer(more: ScriptedAnswer = {}): Promise<string> {
  const deltas = Array.from({ length: 60 }, (_, index) => `word${index} `);
  const content = deltas.join("").trim();
  run.cloud.script.answerNext({ content, deltas, delivery: "display", ...more });
  const before = sessionCount();
  await ask(QUESTION);
  // The last answer, which stands there until then, may have the same words.
  await waitFor("the panel to open", () => sessionCount() > before);
  await waitFor("the first words", async () => (await conversation()).includes("word0 "));
  return content;
}

describe.each(["realtime", "batch"] as const)("a spoken question, %s", (transport) => {
  beforeAll(() => useTransport(run, transport));
  beforeEach(() => run.desktop.writeText(`${FIRST_LINE}\n${SELECTED}`));

  const lastContext = (): V2Context | undefined =>
    transport === "realtime"
      ? run.cloud.realtimeRequests().at(-1)?.contexts.at(-1)
      : run.cloud.received.uploads.at(-1)?.metadata.input.context;

  it("is answered in the panel, about the window in front and what is selected in it", async () => {
    const { text: before } = await run.desktop.readText();
    await strike("shift", "Home");
    const { text, steps } = await readAnswer(() => ask(QUESTION));
    expect(text).toContain("Window: Letter to Robin");
    expect(text).toContain(`Selected text: ${SELECTED}`);
    expect(text).toContain(FIRST_LINE);
    expect(text).toContain("Missing: nothing");
    expect(steps).toBeGreaterThan(1);
    expect((await run.desktop.readText()).text).toBe(before);
  });

  it("is answered at the cursor when it asks for something written", async () => {
    await run.desktop.clearText();
    const before = sessionCount();
    // A busy machine opens the microphone behind the first words, and they alone tell what is wanted.
    const content = "The meeting starts at ten.";
    run.cloud.script.answerNext({
      transcript: "write when it starts",
      content,
      delivery: "insert",
    });
    await ask(QUESTION);
    expect((await run.waitForText()).text).toContain(content);
    expect(sessionCount()).toBe(before);
  });

  it("ends with a sentence when its answer is cancelled, and writes nothing", async () => {
    await run.desktop.clearText();
    await askForLongAnswer();
    await run.tovrin.inPage("overlay", `api.overlayAction({ type: "cancel" })`);
    await waitFor("the end of the answer", async () =>
      (await conversation()).endsWith("Canceled."),
    );
    expect((await run.desktop.readText()).text).toBe("");
  });

  it("leaves the keyboard to whoever speaks on, and holds up none of their texts", async () => {
    await run.desktop.clearText();
    const inactive = () =>
      run.tovrin.lines.filter((line) => line.includes("session-applied showInactive")).length;
    const before = inactive();
    const deltas = Array.from({ length: 400 }, (_, index) => `word${index} `);
    const content = deltas.join("").trim();
    run.cloud.script.answerNext({ content, deltas, delivery: "display", delayMs: 1500 });
    await ask(QUESTION);
    await waitFor("the question to be on its way", () => pillShows("processing"));
    run.cloud.script.answerNext({ content: "Bring the boots.", transcript: "bring the boots" });
    await run.hold(3000);
    expect((await run.waitForText()).text).toContain("Bring the boots.");
    expect(await conversation()).toContain("word0 ");
    expect(await conversation()).not.toContain("word399");
    expect(inactive()).toBe(before + 1);
    await waitFor("the end of the answer", async () => (await conversation()).includes("word399"));
  });

  it("says when the month's questions are used up", async () => {
    await run.desktop.clearText();
    const { script } = run.cloud;
    const before = sessionCount();
    script.copilotQuestions = 0;
    await ask(QUESTION);
    await waitFor("the toast", async () =>
      (await run.tovrin.inPage<string>("overlay", "document.body.innerText")).includes(
        "usage limit",
      ),
    );
    script.copilotQuestions = 50;
    expect([sessionCount(), (await run.desktop.readText()).text]).toEqual([before, ""]);
  });

  it("survives a connection that breaks in the middle of its answer", async () => {
    const answer = await askForLongAnswer({ breakAfterEvents: 8 });
    const end = transport === "realtime" ? answer : "Copilot couldn't finish.";
    await waitFor("the end of the answer", async () => (await conversation()).includes(end));
  });

  it("takes an answer of seventy thousand letters, and is free for the next question", async () => {
    const content = "Some words. ".repeat(6000).trim();
    run.cloud.script.answerNext({ content, deltas: ["Some words."], delivery: "display" });
    const before = sessionCount();
    await ask(QUESTION);
    await waitFor("the whole answer", async () => (await conversation()).includes(content));
    await waitFor("the next question to be free", isFreeToAsk);
    expect(sessionCount()).toBe(before + 1);
  });

  it("goes without a picture when that is switched off while speaking", async () => {
    const switchOff = () =>
      run.tovrin.inPage("overlay", `api.overlayAction({ type: "toggle_screenshot" })`);
    const { text } = await readAnswer(() => ask(QUESTION, switchOff));
    expect(text).toContain("Pictures: none");
    expect(text).toContain("Missing: nothing");
    expect(lastContext()?.screen?.images).toEqual([]);
  });

  it("never sends a picture while the settings want none", async () => {
    const wantPictures = (includeScreenshot: boolean) =>
      run.tovrin.inPage(
        "main",
        `api.saveConfig({ app: { copilot: { includeScreenshot: ${includeScreenshot} } } })`,
      );
    await wantPictures(false);
    const { text } = await readAnswer(() => ask(QUESTION));
    await wantPictures(true);
    expect(text).toContain("Pictures: none");
    const request =
      transport === "realtime"
        ? run.cloud.realtimeRequests().at(-1)?.contexts
        : run.cloud.received.uploads.at(-1)?.metadata;
    expect(JSON.stringify(request)).toContain("Letter to Robin");
    expect(JSON.stringify(request)).not.toContain("data:image/");
  });
});

it("goes on in writing, and leaves no picture in the panel's file", async () => {
  const words = "and where are the boots";
  keepOutOfLogs(words);
  await readAnswer(() => ask(QUESTION));
  await waitFor("the next question to be free", isFreeToAsk);
  const { id } = await run.tovrin.window("copilot-panel");
  await run.tovrin.shell.type(id, words);
  await run.tovrin.shell.keyDown(id, "Enter");
  await run.tovrin.shell.keyUp(id, "Enter");
  await waitFor("the answer", async () => (await conversation()).includes("Earlier turns: 2"));
  await waitFor("the question in the history", async () => {
    const list = "api.listHistory({})";
    const { items } = await run.tovrin.inPage<{ items: HistoryListItem[] }>("main", list);
    return items.some((entry) => entry.mode === "copilot-chat" && entry.originalText === words);
  });
  const readTabs = () =>
    readFileSync(join(home, ".config/Tovrin-Desktop-Dev/copilot-repository.json"), "utf8");
  await waitFor("the conversation to be saved", () => readTabs().includes("Earlier turns: 2"));
  expect(readTabs()).not.toContain("data:image/");
});

const inputTexts = () =>
  run.tovrin.inPage<string[]>(
    "copilot-panel",
    `[...document.querySelectorAll("textarea")].map(({ value }) => value)`,
  );

describe("a question for the chat", () => {
  const setDefault = (openChatByDefaultOnHotkey: boolean) =>
    run.tovrin.inPage(
      "main",
      `api.saveConfig({ app: { copilot: { openChatByDefaultOnHotkey: ${openChatByDefaultOnHotkey} } } })`,
    );

  it.each(["realtime", "batch"] as const)(
    "stands in the panel once, ready to be sent, %s",
    async (transport) => {
      await useTransport(run, transport);
      await setDefault(true);
      const before = sessionCount();
      writeFileSync(microphone, QUESTION.wav);
      await waitFor("the pill to rest", () => pillShows("idle"));
      await strike("ctrl", "super", "c");
      await waitFor("the panel to open", () => sessionCount() > before);
      // The panel is there before a busy machine has opened the microphone.
      await waitFor("the pill to show that it listens", () => pillShows("recording"));
      await delay(QUESTION.durationMs);
      expect(await pillShows("recording")).toBe(true);
      const { id } = await run.tovrin.window("copilot-panel");
      await run.tovrin.shell.click(id, '[aria-label="Stop recording"]');
      let written: string[] = [];
      const explain = () => `the question; what stands in the panel is ${JSON.stringify(written)}`;
      await waitFor(explain, async () => {
        written = await inputTexts();
        // A busy machine hears the last word as another one.
        return written.some((text) => text.split("on my").length === 2);
      });
      await setDefault(false);
      await readAnswer(() => ask(QUESTION));
      expect(sessionCount()).toBe(before + 2);
    },
  );

  it("goes without its picture when that is switched off while speaking", async () => {
    await setDefault(true);
    writeFileSync(microphone, QUESTION.wav);
    await waitFor("the pill to rest", () => pillShows("idle"));
    await strike("ctrl", "super", "c");
    await waitFor("the pill to show that it listens", () => pillShows("recording"));
    await waitFor("the picture of the letter", () =>
      run.tovrin.inPage<boolean>(
        "copilot-panel",
        `Boolean(document.querySelector('[aria-label^="Preview"]'))`,
      ),
    );
    await run.tovrin.inPage("overlay", `api.overlayAction({ type: "toggle_screenshot" })`);
    await delay(QUESTION.durationMs);
    await strike("ctrl", "super");
    await waitFor("the question", async () => (await inputTexts()).some(Boolean));
    await setDefault(false);
    const asked = run.cloud.received.texts.length;
    const { id } = await run.tovrin.window("copilot-panel");
    await run.tovrin.shell.click(id, '[aria-label="Send message"]');
    await waitFor("the service to be asked", () => run.cloud.received.texts.length > asked);
    expect(run.cloud.received.texts.at(-1)?.input.context?.screen?.images).toEqual([]);
  });

  it("waits no longer once its recording was too short: the next words go where they are spoken", async () => {
    const begun = "Compare the letters";
    keepOutOfLogs(begun);
    await run.tovrin.inPage("main", `api.copilotChatOpenPanel({ transcriptCleaned: "${begun}" })`);
    await waitFor("a chat with words in it", async () => (await inputTexts()).includes(begun));
    await setDefault(true);
    const before = sessionCount();
    await waitFor("the pill to rest", () => pillShows("idle"));
    await strike("ctrl", "super", "c");
    await waitFor("the pill to show that it listens", () => pillShows("recording"));
    await strike("ctrl", "super");
    await waitFor("the pill to rest", () => pillShows("idle"));
    await waitFor("the chat that was given up", () => sessionCount() > before);
    await setDefault(false);

    const { id } = await run.tovrin.window("copilot-panel");
    await run.tovrin.shell.click(id, '[role="tab"][aria-selected="false"]');
    // The view that is hidden has one too, and an answer that still comes locks it.
    const microphoneButton = 'main > :not([hidden]) [aria-label="Start dictation"]:enabled';
    await waitFor("the panel's microphone", () =>
      run.tovrin.inPage<boolean>(
        "copilot-panel",
        `Boolean(document.querySelector(${JSON.stringify(microphoneButton)}))`,
      ),
    );
    await run.tovrin.shell.click(id, microphoneButton);
    await waitFor("the pill to show that it listens", () => pillShows("recording"));
    await delay(QUESTION.durationMs);
    await run.tovrin.shell.click(id, 'main > :not([hidden]) [aria-label="Stop recording"]');
    await waitFor("the words in this chat", async () =>
      (await inputTexts()).some((text) => text.endsWith("on my screen")),
    );
  });
});
