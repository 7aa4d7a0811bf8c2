import { setTimeout as delay } from "node:timers/promises";
import { waitFor } from "../../tests/harness/start-shell.ts";
import { type BenchRun, repeat, typeLetter } from "./dictations.ts";
import { whenPainted } from "./painted.ts";
import type { Row } from "./table.ts";

const SERVICE_MS = 500;
const SPOKEN_MS = 1100;
/** Nobody asks again while the last answer is still being put away. */
const REST_MS = 700;
/** The first questions after a start take twice as long as all others. */
const WARM_UP_COUNT = 3;
const KEYSTROKE_MS = 20;

const isPill = (run: BenchRun, phase: string) =>
  run.tovrin.inPage<boolean>(
    "overlay",
    `document.querySelector(".overlay-root").dataset.phase === "${phase}"`,
  );

/** Answers when the first key went down and when the last one came up. */
async function strike({ desktop }: BenchRun, ...keys: string[]) {
  const pressedAtMs = Date.now();
  await desktop.keyDown(...keys);
  await delay(KEYSTROKE_MS);
  const releasedAtMs = Date.now();
  await desktop.keyUp(...keys.toReversed());
  return { pressedAtMs, releasedAtMs };
}

async function closePanel(run: BenchRun): Promise<void> {
  await waitFor("the pill to rest", () => isPill(run, "idle"));
  await run.tovrin.inPage("copilot-panel", "api.copilotChatClosePanel()");
  await delay(REST_MS);
}

/** From letting go of the keys to the answer's first words in the panel. */
async function askOnce(run: BenchRun, word: string): Promise<number> {
  const deltas = [`${word} `, "is the first word of this answer."];
  const content = deltas.join("");
  const transcript = "What is the first word?";
  run.cloud.script.answerNext({
    ...{ delayMs: SERVICE_MS, transcript, content, deltas, delivery: "display" },
  });
  const painted = run.tovrin.inPage<number>(
    "copilot-panel",
    whenPainted(`document.querySelector("[role=log]")?.textContent.includes("${word}")`),
  );
  await strike(run, "ctrl", "super", "c");
  await waitFor("the pill to listen", () => isPill(run, "recording"));
  await delay(SPOKEN_MS);
  const { releasedAtMs } = await strike(run, "ctrl", "super");
  const paintedAtMs = await painted;
  await closePanel(run);
  return paintedAtMs - releasedAtMs - SERVICE_MS;
}

/** From the press to the panel that listens. */
async function openPanel(run: BenchRun): Promise<number> {
  const painted = run.tovrin.inPage<number>(
    "copilot-panel",
    whenPainted(`document.visibilityState === "visible"`),
  );
  const { pressedAtMs } = await strike(run, "ctrl", "super", "c");
  const paintedAtMs = await painted;
  await waitFor("the pill to listen", () => isPill(run, "recording"));
  await run.tovrin.inPage("overlay", `api.overlayAction({ type: "cancel" })`);
  await closePanel(run);
  return paintedAtMs - pressedAtMs;
}

export async function compareQuestions(run: BenchRun, count: number): Promise<Row[]> {
  const openChatByDefault = (openChatByDefaultOnHotkey: boolean) => {
    const change = { app: { copilot: { openChatByDefaultOnHotkey } } };
    return run.tovrin.inPage("main", `api.saveConfig(${JSON.stringify(change)})`);
  };
  let asked = 0;
  const askNext = () => {
    asked += 1;
    return askOnce(run, `Word${asked}x`);
  };
  await repeat(WARM_UP_COUNT, askNext);
  const answered = await repeat(count, askNext);
  await openChatByDefault(true);
  const opened = await repeat(count, () => openPanel(run));
  await openChatByDefault(false);
  const typed = await repeat(count, () => typeLetter(run));
  const against = { unit: "ms", against: "a typed letter appears", againstValues: typed } as const;
  return [
    {
      what: "Question to first words, without the service",
      values: answered,
      target: "60",
      ...against,
    },
    { what: "Press to copilot panel", values: opened, ...against },
  ];
}
