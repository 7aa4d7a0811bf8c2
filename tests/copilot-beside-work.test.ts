/*
 * Takes the copilot panel through one question from start to end: selected words of the letter and
 * a picture of its window become context, the question is dictated, and the answer is typed back
 * into the letter. `button` merely builds code for the page, and `press` runs it until the button
 * is there and enabled.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { type DictationRun, startDictation } from "./harness/dictation.ts";
import { readLiveTranscript } from "./harness/spoken-dictation.ts";
import { waitFor } from "./harness/start-shell.ts";

let run: DictationRun;
beforeAll(async () => {
  run = await startDictation({ platform: "win32" });
});
afterAll(() => run?.stop());

const inPanel = <Answer>(code: string) => run.tovrin.inPage<Answer>("copilot-panel", code);
/**
 * Finds the first button whose label, or text if it has no label, starts with `name`. The result
 * is an expression, so it can stand inside other code, as in `!!${button("Preview")}`.
 */
const button = (name: string) =>
  `[...document.querySelectorAll("button")].find(
    (button) => (button.ariaLabel ?? button.innerText).startsWith(${JSON.stringify(name)}))`;

/** Presses a button of the panel once it can be pressed. */
const press = (name: string) =>
  waitFor(`the button "${name}"`, () =>
    inPanel<boolean>(`(() => {
      const found = ${button(name)};
      if (!found || found.disabled || found.ariaDisabled === "true") return false;
      found.click();
      return true;
    })()`),
  );
/**
 * `offsetParent` is null for an input that isn't displayed, so the visible one is read.
 */
const inputText = () =>
  inPanel<string>(`[...document.querySelectorAll("textarea")].find(
    (input) => input.offsetParent).value`);

it("takes words and a picture of the window beside it, and types the answer there", async () => {
  await run.hold(3500);
  const { text } = await run.waitForText();
  const words = text.trim();
  // The words have to be selected before the panel opens, as it takes the selection along.
  await run.desktop.keyDown("ctrl", "a");
  await run.desktop.keyUp("a", "ctrl");

  await run.tovrin.inPage("main", `api.copilotChatOpenPanel({ origin: "tab" })`);
  await waitFor("the selected words", () =>
    inPanel<boolean>(`!!${button("Remove selected text")}`),
  );
  await press("Add context");
  await press("Letter to Robin");
  await waitFor("its picture", () => inPanel<boolean>(`!!${button("Preview")}`));

  // A busy machine mishears it, and this is not about hearing.
  run.cloud.script.answerNext({ transcript: "when does it begin" });
  await press("Start dictation");
  await waitFor("the recording", () => inPanel<boolean>(`!!${button("Stop recording")}`));
  // The clock starts before the transcript is read, so the recording lasts at least 3.5 seconds
  // however soon the words appear.
  const said = new Promise((resolve) => setTimeout(resolve, 3500));
  await readLiveTranscript(run);
  await said;
  await press("Stop recording");
  const question = await waitFor("the spoken question", async () => (await inputText()) || false);
  expect(question).toMatch(/when does it begin/i);
  await press("Send message");
  await press("Type");
  // Without a request, `?? {}` leaves `context` undefined, and the failure comes from the
  // comparison below.
  const { context } = run.cloud.received.texts.at(-1)?.input ?? {};
  expect(context).toMatchObject({
    app: { windowTitle: "Letter to Robin" },
    editor: { selectedText: expect.stringContaining(words) },
    screen: { images: [expect.anything()] },
  });
  await waitFor("the answer in the letter", async () =>
    (await run.desktop.readText()).text.includes("What came with your question"),
  );
});
