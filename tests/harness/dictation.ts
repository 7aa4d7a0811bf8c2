import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { signInPageUser } from "../../dev/cloud/plain-user.ts";
import { type DevCloud, startDevCloud } from "../../dev/cloud/server.ts";
import { speak } from "../../dev/cloud/spoken.ts";
import { type Desktop, startDesktop } from "./desktop.ts";
import { keepOutOfLogs } from "./private-texts.ts";
import { type ShellOptions, waitFor } from "./start-shell.ts";
import { startTovrin, type TovrinRun } from "./start-tovrin.ts";

const HOTKEY = ["ctrl", "super"];

export interface DictationRun {
  cloud: DevCloud;
  desktop: Desktop;
  tovrin: TovrinRun;
  press(): Promise<void>;
  release(): Promise<void>;
  /** Holds the hotkey for a while; answers when it was let go. */
  hold(durationMs: number): Promise<number>;
  /** The text that stands in the other program, once there is one. */
  waitForText(timeoutMs?: number): Promise<{ text: string; changedAtMs: number }>;
  stop(): Promise<void>;
}

/** Signs in the way a person does: in the browser that the application opened. */
export async function signIn(tovrin: TovrinRun, name = "Ann Example"): Promise<void> {
  keepOutOfLogs(name);
  const opened = (await tovrin.shell.openedAddresses()).length;
  // The walkthrough would cover the window's tabs after a first sign-in.
  await tovrin.inPage(
    "main",
    `localStorage.setItem("tovrin.signedInOnboarding.status", "completed")`,
  );
  const signedIn = tovrin.inPage<{ success: boolean; error?: string }>("main", "api.authSignIn()");
  // Should the sign-in page fail, that is the error to tell.
  signedIn.catch(() => {});
  const address = await waitFor(
    "the sign-in page to be opened",
    async () => (await tovrin.shell.openedAddresses())[opened],
  );
  await signInPageUser(name, "pro")(address);
  const answer = await signedIn;
  if (!answer.success) throw new Error(`Signing in failed: ${answer.error}`);
}

/** A press then finds its voice session prepared. */
async function signInToSpeak(
  { cloud, tovrin }: Pick<DictationRun, "cloud" | "tovrin">,
  name?: string,
): Promise<void> {
  const sessionCount = cloud.received.sessions.length;
  await signIn(tovrin, name);
  await waitFor("a voice session", () => cloud.received.sessions.length > sessionCount);
}

/**
 * For a test that is to begin like the first one: what the last one left on the pill is over. A notice
 * would wait for as long as the pointer rests on it, and hold up those that come after it.
 */
export async function untilPillRests({ tovrin }: Pick<DictationRun, "tovrin">): Promise<void> {
  await tovrin.shell.moveCursor(0, 0);
  const phase = `document.querySelector(".overlay-root")?.dataset.phase`;
  await waitFor("the pill to rest", () =>
    tovrin.inPage<boolean>("overlay", `["idle", "hidden"].includes(${phase})`),
  );
}

/** A voice session is prepared ahead, under the old rules: only a new sign-in drops it. */
export async function useTransport(
  { cloud, tovrin }: DictationRun,
  transport: "realtime" | "batch",
): Promise<void> {
  // A text that only just stands there is still being put away, and a sign-out would interrupt it.
  await untilPillRests({ tovrin });
  await tovrin.inPage("main", "api.authSignOut()");
  cloud.script.transport = transport;
  await signInToSpeak({ cloud, tovrin });
}

/** What the service is told to answer are somebody's words too. A word or two may stand in any log. */
function keepAnswersOutOfLogs({ script }: DevCloud): void {
  const { answerNext } = script;
  script.answerNext = (answer) => {
    for (const text of [answer.transcript, answer.content]) {
      if (text && text.split(" ").length > 2) keepOutOfLogs(text);
    }
    answerNext(answer);
  };
}

/** Everything a dictation needs, ready for the first press: only the voice and the keys are played. */
export async function startDictation(
  options: ShellOptions & { sentence?: string; wav?: Uint8Array; cloud?: DevCloud } = {},
): Promise<DictationRun> {
  const { sentence = "the meeting starts at ten in the morning", ...shellOptions } = options;
  const cloud = options.cloud ?? (await startDevCloud({ port: 0 }));
  keepAnswersOutOfLogs(cloud);
  const desktop = await startDesktop();
  keepOutOfLogs(sentence);
  const microphone = join(desktop.folder, "microphone.wav");
  writeFileSync(microphone, options.wav ?? speak(sentence).wav);
  const tovrin = startTovrin({
    // The file plays from its start at each recording, and once.
    microphone: `${microphone}%noloop`,
    ...shellOptions,
    env: { ...desktop.env, TOVRIN_CLOUD_BASE_URL: cloud.baseUrl, ...options.env },
  });
  const press = () => desktop.keyDown(...HOTKEY);
  const release = () => desktop.keyUp(...HOTKEY);
  async function stop(): Promise<void> {
    try {
      await tovrin.stop();
    } finally {
      await desktop.stop();
      if (!options.cloud) await cloud.stop();
    }
  }

  try {
    await tovrin.waitForLine('"stage":"hotkey-ready"');
    await signInToSpeak({ cloud, tovrin });
    // A busy machine may paint it too late, and it is then loaded again.
    await waitFor("the pill", async () => (await tovrin.window("overlay")).visible);
  } catch (error) {
    await stop().catch(() => {});
    throw error;
  }
  return {
    cloud,
    desktop,
    tovrin,
    press,
    release,
    async hold(durationMs) {
      await press();
      await delay(durationMs);
      await release();
      return Date.now();
    },
    waitForText: (timeoutMs) =>
      waitFor(
        "text in the other program",
        async () => {
          const field = await desktop.readText();
          return field.text !== "" && field;
        },
        timeoutMs,
      ),
    stop,
  };
}
