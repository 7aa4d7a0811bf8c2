import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, it, onTestFinished } from "vitest";
import { signInPageUser } from "../dev/cloud/plain-user.ts";
import { startDevCloud } from "../dev/cloud/server.ts";
import { speak } from "../dev/cloud/spoken.ts";
import { startDesktop } from "./harness/desktop.ts";
import { keepOutOfLogs } from "./harness/private-texts.ts";
import { waitFor } from "./harness/start-shell.ts";
import { startTovrin } from "./harness/start-tovrin.ts";

const SENTENCE = "tell them i will be ten minutes late";
const SPEAKING_MS = 3500;
/** Meanwhile the engine hears which practice is shown. */
const READING_MS = 1000;

it("leads a new user from the welcome screen through both practices to the tabs, once", async () => {
  keepOutOfLogs(SENTENCE);
  keepOutOfLogs("Nora");
  const home = mkdtempSync(join(tmpdir(), "tovrin-test-"));
  const cloud = await startDevCloud({ port: 0 });
  const desktop = await startDesktop();
  const microphone = join(desktop.folder, "microphone.wav");
  writeFileSync(microphone, speak(SENTENCE).wav);
  const start = () =>
    startTovrin({
      home,
      platform: "win32",
      microphone: `${microphone}%noloop`,
      env: {
        ...desktop.env,
        TOVRIN_CLOUD_BASE_URL: cloud.baseUrl,
        SHELL_EXTERNAL_LINKS: "record",
      },
    });
  let tovrin = start();
  onTestFinished(async () => {
    await tovrin.stop();
    await desktop.stop();
    await cloud.stop();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  });

  const seesText = (text: string) =>
    waitFor(`"${text}" in the window`, () =>
      tovrin.inPage<boolean>("main", `document.body.innerText.includes(${JSON.stringify(text)})`),
    );
  const press = (name: string) =>
    waitFor(`the button "${name}"`, () =>
      tovrin.inPage<boolean>(
        "main",
        `(() => {
          const isWanted = (button) => button.innerText.trim() === ${JSON.stringify(name)};
          const button = [...document.querySelectorAll("button:enabled:not([aria-disabled=true])")].find(isWanted);
          button?.click();
          return Boolean(button);
        })()`,
      ),
    );
  const practised = () =>
    waitFor("text in the practice's field", async () => {
      const text = await tovrin.inPage<string>("main", `document.querySelector("textarea").value`);
      return text !== "" && text;
    });

  await tovrin.waitForLine('"stage":"hotkey-ready"');
  await press("Create account");
  const signInPage = async () => (await tovrin.shell.openedAddresses())[0];
  await signInPageUser("Nora New", "pro")(await waitFor("the sign-in page", signInPage));
  await seesText("Hey, Nora.");
  await press("Let's begin");

  await seesText("Try dictation now");
  // A busy machine loses a word of what is heard, and this is not about hearing.
  cloud.script.answerNext({ transcript: SENTENCE });
  await delay(READING_MS);
  await desktop.keyDown("ctrl", "super");
  await Promise.all([seesText("Listening…"), delay(SPEAKING_MS)]);
  await desktop.keyUp("super", "ctrl");
  expect(await practised()).toMatch(/ten minutes late/i);
  const isTaken = await tovrin.inPage<boolean>(
    "main",
    `(() => {
      const field = document.querySelector("textarea");
      const clipboardData = new DataTransfer();
      clipboardData.setData("text", field.value + " ");
      return field.dispatchEvent(
        new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
      );
    })()`,
  );
  expect(isTaken, "pasted a second time").toBe(false);
  await press("Continue");

  await seesText("Reply with AI");
  cloud.script.answerNext({ transcript: SENTENCE });
  await delay(READING_MS);
  for (const _ of ["start", "stop"]) {
    await desktop.keyDown("ctrl", "super", "c");
    await delay(100);
    await desktop.keyUp("c", "super", "ctrl");
    await delay(SPEAKING_MS);
  }
  expect(await practised()).toBe("I will be ten minutes late.");

  await tovrin.shell.click((await tovrin.window("main")).id, "[aria-label='Go back']");
  await seesText("Try dictation now");
  expect(await practised()).toMatch(/ten minutes late/i);
  await press("Continue");
  await seesText("Reply with AI");
  expect(await practised()).toBe("I will be ten minutes late.");
  await press("Continue");

  // Whoever can't see the pages turn has the same button under the finger.
  await seesText("Step 4 of 7: Choose your shortcut");
  await press("Continue");
  await seesText("Step 5 of 7: Keep names and terms right");
  await press("Continue");
  await press("Finish");
  await press("Start using Tovrin");
  const activeElement = () => tovrin.inPage<string>("main", "document.activeElement.id");
  await waitFor("the tabs", async () => (await activeElement()) === "tab-dictation");

  await tovrin.stop();
  tovrin = start();
  await tovrin.waitForLine('"stage":"background-auth-completed"');
  await seesText("Ready, Nora");
  expect(await tovrin.inPage("main", `document.querySelector("[role=tablist]") !== null`)).toBe(
    true,
  );
});
