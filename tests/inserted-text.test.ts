import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { type DictationRun, startDictation } from "./harness/dictation.ts";
import { waitFor } from "./harness/start-shell.ts";

const SPOKEN_MS = 3000;

/** What stood before the cursor, what was said, what stands there now. */
type Row = [before: string, said: string, now: string];

async function say(run: DictationRun, transcript: string): Promise<string> {
  const { cloud, desktop } = run;
  const { text: before } = await desktop.readText();
  cloud.script.answerNext({ transcript });
  await run.hold(SPOKEN_MS);
  return waitFor("the text", async () => {
    const { text } = await desktop.readText();
    return text !== before && text;
  });
}

describe("where nothing is known of the text around the cursor", () => {
  let run: DictationRun;
  beforeAll(async () => {
    run = await startDictation();
  });
  afterAll(() => run?.stop());

  it("keeps what is said now apart from what was said before", async () => {
    const first = "I will be late today.";
    expect(await say(run, first)).toBe(first);
    expect(await say(run, "Please start.")).toBe(`${first} Please start.`);
  });

  it.each(["ru", "gr", "us,ru", "fr", "us -variant dvorak"])(
    "pastes with the keyboard %s",
    async (layout) => {
      const env = { ...process.env, ...run.desktop.env };
      execFileSync("setxkbmap", layout.split(" "), { env });
      await run.desktop.clearText();
      expect(await say(run, "With any keyboard.")).toBe("With any keyboard.");
    },
  );
});

describe("where the text around the cursor is known", () => {
  const folder = mkdtempSync(join(tmpdir(), "tovrin-caret-"));
  const caret = join(folder, "before");
  let run: DictationRun;
  beforeAll(async () => {
    run = await startDictation({ platform: "win32", env: { TEXT_BEFORE_CARET: caret } });
  });
  afterAll(async () => {
    await run?.stop();
    rmSync(folder, { recursive: true });
  });

  it.each<Row>([
    ["Late today.", "Please start.", "Late today. Please start."],
    ["I said", "Maybe later.", "I said maybe later."],
    ["Today", "I'm late.", "Today I'm late."],
    ["Dear Robin,\n\n", "Thank you.", "Dear Robin,\n\nThank you."],
  ])("behind %j, %j makes %j", async (before, said, now) => {
    writeFileSync(caret, before);
    await run.desktop.writeText(before);
    expect(await say(run, said)).toBe(now);
  });
});
