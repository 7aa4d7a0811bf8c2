import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as delay } from "node:timers/promises";
import type { PublicAuthState } from "../../src/shared/cloud/account.ts";
import type { EngineState } from "../../src/shared/engine/engine-state.ts";
import { CLOSED_MESSAGE } from "../../src/shared/history/history-entry-payload.ts";
import type { RendererSurface } from "../../src/shared/ipc/surface-pages.ts";
import { DEFAULT_CLEANUP_RULES } from "../../src/shared/settings/cleanup-rules.ts";
import { type Desktop, startDesktop } from "../../tests/harness/desktop.ts";
import { signIn } from "../../tests/harness/dictation.ts";
import { keepOutOfLogs } from "../../tests/harness/private-texts.ts";
import { waitFor } from "../../tests/harness/start-shell.ts";
import { startTovrin, type TovrinRun } from "../../tests/harness/start-tovrin.ts";
import type { ScriptedAnswer } from "../cloud/scripted.ts";
import { type DevCloud, startDevCloud } from "../cloud/server.ts";
import { speak } from "../cloud/spoken.ts";
import { startModelDownloads } from "../models/download-service.ts";
import { layOutModel } from "../models/lay-out-model.ts";
import type { Chance } from "./chance.ts";
import {
  firstRequestId,
  HEARD_RULE,
  heardSentenceOf,
  type SpokenText,
  type StoredRequest,
  sentenceOf,
} from "./spoken-texts.ts";
import { openTextWindows, type TextWindow } from "./text-windows.ts";
import { createTurns } from "./turns.ts";

const USER_DATA = ".config/Tovrin-Desktop-Dev";
const KEYBOARDS = ["us", "de", "fr", "es"];
const START_TIMEOUT_MS = 40_000;
const LISTEN_TIMEOUT_MS = 6000;
const PAGE_TIMEOUT_MS = 3000;
const SIGN_IN_TIMEOUT_MS = 30_000;
const SIGN_IN_AGAIN_TIMEOUT_MS = 100_000;
/** What takes less than a second counts as a slip of the key. */
const NO_SLIP_MS = 1200;
const MORE_SPOKEN_MS = [0, 1400] as const;
const ANSWER_MS = [50, 2000] as const;
const KEYSTROKE_MS = 30;
const IS_TOAST_SHOWN = `document.querySelector(".overlay-toast-title") !== null`;
const SOUND_FILE = /\.(wav|webm|ogg|opus|pcm)$/;

type InTheMiddle = (text: SpokenText) => Promise<unknown>;

/** A desktop, a service, and Tovrin on it, which may end and start again in the same home. */
export interface DayRun {
  readonly chance: Chance;
  readonly cloud: DevCloud;
  readonly desktop: Desktop;
  /** The first has the keyboard at the beginning of each round. */
  readonly windows: readonly [TextWindow, TextWindow];
  readonly keyboard: string;
  readonly home: string;
  readonly historyFile: string;
  /** The one that runs now. */
  readonly tovrin: TovrinRun;
  /** What it has logged, and those before it. */
  readonly lines: readonly string[];
  /** What was said since the last look at it. */
  readonly spoken: SpokenText[];
  /** What the next answers are to be like. */
  readonly moods: ScriptedAnswer[];
  /** Told of each text, should it go wrong. */
  story: string;
  unheardCount: number;
  /** When a toast was last in sight, or 0. */
  toldAtMs: number;
  complain(problem: string): void;
  inPage<Answer>(surface: RendererSurface, code: string): Promise<Answer>;
  /** The request that is being spoken, or "". */
  findListening(): Promise<string>;
  /** Whether a text is being spoken, or still on its way. */
  isBusy(): Promise<boolean>;
  /** Looks for a toast, and runs `code` in its page before it can have gone. */
  lookAtToast(code?: string): Promise<void>;
  readStored(): StoredRequest[];
  /** The one account is signed out or in. */
  changeAccount(change: () => Promise<unknown>): Promise<void>;
  signInAgain(): Promise<void>;
  strike(...keys: string[]): Promise<void>;
  press(): Promise<void>;
  release(): Promise<void>;
  /** One thing at a time: `say` does so by itself. */
  takeHands<Answer>(work: () => Promise<Answer>): Promise<Answer>;
  /** Whoever has just begun to speak has said enough for it to be kept. */
  untilNoSlip(): Promise<void>;
  attendMeeting<Answer>(work: () => Promise<Answer>): Promise<Answer>;
  /** Speaks, perhaps while something happens; answers null when nobody listened. */
  say(
    begin: () => Promise<void>,
    end: () => Promise<void>,
    inTheMiddle?: InTheMiddle,
  ): Promise<SpokenText | null>;
  dictate(inTheMiddle?: InTheMiddle): Promise<SpokenText | null>;
  /** Complains of what is left behind once `end` has ended Tovrin. */
  endTovrin(end: () => unknown): Promise<void>;
  restart(end: () => unknown): Promise<void>;
  stop(options: { keepsHome: boolean }): Promise<void>;
}

export async function startDayRun(
  chance: Chance,
  complain: (problem: string) => void,
): Promise<DayRun> {
  const home = mkdtempSync(join(tmpdir(), "tovrin-long-day-"));
  const userData = join(home, USER_DATA);
  const historyFile = join(userData, "history-v7.sqlite");
  layOutModel(userData, "tovrin-asr-english");
  const scripts = join(home, "scripts");
  mkdirSync(scripts);
  const cloud = await startDevCloud({ port: 0 });
  const downloads = await startModelDownloads();
  const desktop = await startDesktop();
  const keyboard = chance.pick(KEYBOARDS);
  execFileSync("setxkbmap", [keyboard], { env: { ...process.env, ...desktop.env } });
  const { windows, close: closeWindows } = await openTextWindows(desktop);
  const microphone = join(desktop.folder, "microphone.wav");
  writeFileSync(microphone, speak("the meeting starts at ten in the morning and ends at noon").wav);
  cloud.script.copilotQuestions = Number.POSITIVE_INFINITY;
  const numbers = new Map<string, number>();
  const spoken: SpokenText[] = [];
  const moods: ScriptedAnswer[] = [];
  const formerLines: string[] = [];
  const takeHands = createTurns();
  const attendMeeting = createTurns();
  const takeAccount = createTurns();
  const restart = createTurns();
  let untilNoSlip = Promise.resolve();
  let tovrin = await start();
  await signIn(tovrin);
  await tovrin.inPage("main", "api.downloadLocalCleanupModel()");
  const cleanupRules = { replace: [...DEFAULT_CLEANUP_RULES.replace, HEARD_RULE] };
  await tovrin.inPage("main", `api.saveConfig(${JSON.stringify({ cleanupRules })})`);

  async function start(): Promise<TovrinRun> {
    const services = { ...downloads.env, TOVRIN_CLOUD_BASE_URL: cloud.baseUrl };
    const env = { ...desktop.env, ...services, STAND_IN_SCRIPTS: scripts };
    const run = startTovrin({ home, microphone, env });
    await run.waitForLine('"stage":"hotkey-ready"', START_TIMEOUT_MS);
    return run;
  }

  function numberOf(requestId: string): number {
    const first = firstRequestId(requestId);
    const known = numbers.get(first);
    if (known) return known;
    const number = numbers.size + 1;
    numbers.set(first, number);
    keepOutOfLogs(sentenceOf(number));
    writeFileSync(join(scripts, `${first}:local`), heardSentenceOf(number));
    return number;
  }
  cloud.script.answerTo = (requestId) => {
    const sentence = sentenceOf(numberOf(requestId));
    const retried = spoken.find((text) => text.requestId === firstRequestId(requestId));
    if (retried && retried.requestId !== requestId) retried.triedAgainAtMs = Date.now();
    const isForPanel = spoken.some((text) => text.requestId === requestId && text.isForPanel);
    return {
      transcript: sentence,
      content: sentence,
      delivery: isForPanel ? "display" : "insert",
      delayMs: chance.between(ANSWER_MS),
      ...moods.shift(),
    };
  };

  /** A page that was killed a moment ago may never answer. */
  const answerOf = <Answer>(
    answer: Promise<Answer>,
    surface: RendererSurface,
    timeoutMs: number,
  ): Promise<Answer> =>
    Promise.race([
      answer,
      delay(timeoutMs).then(() => {
        throw new Error(`The ${surface} page does not answer.`);
      }),
    ]);
  const inPage = <Answer>(surface: RendererSurface, code: string): Promise<Answer> =>
    answerOf(tovrin.inPage<Answer>(surface, code), surface, PAGE_TIMEOUT_MS);

  const readEngine = () =>
    inPage<Partial<EngineState>>("main", "api.getEngineState()").catch(() => null);

  async function findListening(): Promise<string> {
    const active = (await readEngine())?.voiceSession?.active;
    // Whoever gives up too early is heard all the same, and must have said something.
    if (active?.requestId) numberOf(active.requestId);
    return active?.phase === "recording" ? active.requestId : "";
  }

  async function untilListening(): Promise<SpokenText | null> {
    const deadline = Date.now() + LISTEN_TIMEOUT_MS;
    while (Date.now() < deadline) {
      const requestId = await findListening();
      if (requestId && !spoken.some((text) => text.requestId === requestId)) {
        const as = { isCanceled: false, isForPanel: false, isRetried: false, triedAgainAtMs: 0 };
        const number = numberOf(requestId);
        spoken.push({ requestId, number, story: run.story, ...as });
        return spoken.at(-1) ?? null;
      }
      await delay(20);
    }
    return null;
  }

  const run: DayRun = {
    ...{ chance, cloud, desktop, windows, home, historyFile, spoken, moods, inPage, findListening },
    ...{ complain, keyboard },
    get tovrin() {
      return tovrin;
    },
    get lines() {
      return [...formerLines, ...tovrin.lines];
    },
    story: "",
    unheardCount: 0,
    toldAtMs: 0,

    async isBusy() {
      const { dictation } = (await readEngine()) ?? {};
      return dictation !== undefined && dictation.statusState !== "idle";
    },
    async lookAtToast(code = "") {
      const atMs = Date.now();
      const look = `(() => { const isShown = ${IS_TOAST_SHOWN}; ${code}; return isShown; })()`;
      if (await inPage<boolean>("overlay", look)) run.toldAtMs = atMs;
    },

    readStored() {
      const history = new DatabaseSync(historyFile, { readOnly: true, timeout: 3000 });
      const columns = `request_id AS requestId, status, coalesce(audio_size_bytes, 0) AS audioSize,
        coalesce(final_text, '') || coalesce(original_text, '') AS words,
        coalesce(error_message, '') || coalesce(warning_message, '') AS reason`;
      try {
        const rows = history.prepare(`SELECT ${columns} FROM request_runs ORDER BY id`).all();
        return rows as unknown as StoredRequest[];
      } catch {
        // Another program has locked it, which is one of the faults.
        return [];
      } finally {
        history.close();
      }
    },

    changeAccount: (change) => takeAccount(() => untilNoSlip.then(change)).then(run.signInAgain),
    signInAgain() {
      const tryToSignIn = async () => {
        const state = await inPage<PublicAuthState>("main", "api.getAuthState()");
        if (!state.isAuthenticated) await answerOf(signIn(tovrin), "main", SIGN_IN_TIMEOUT_MS);
        return true;
      };
      const isSignedIn = () => tryToSignIn().catch(() => false);
      return takeAccount(async () => {
        await waitFor("the sign-in", isSignedIn, SIGN_IN_AGAIN_TIMEOUT_MS);
      });
    },

    async strike(...keys) {
      await desktop.keyDown(...keys);
      await delay(KEYSTROKE_MS);
      await desktop.keyUp(...keys.toReversed());
    },
    press: () => desktop.keyDown("ctrl", "super"),
    release: () => desktop.keyUp("ctrl", "super"),
    takeHands,
    untilNoSlip: () => untilNoSlip,
    attendMeeting,
    say: (begin, end, inTheMiddle) =>
      takeHands(async () => {
        const noSlip = Promise.withResolvers<void>();
        untilNoSlip = noSlip.promise;
        const text = await begin()
          .then(untilListening)
          .finally(() => setTimeout(noSlip.resolve, NO_SLIP_MS));
        if (text) await delay(NO_SLIP_MS + chance.between(MORE_SPOKEN_MS));
        else run.unheardCount += 1;
        try {
          if (text) await inTheMiddle?.(text);
        } finally {
          await end();
        }
        return text;
      }),
    dictate: (inTheMiddle) => run.say(run.press, run.release, inTheMiddle),

    restart: (end) =>
      restart(async () => {
        await run.endTovrin(end);
        formerLines.push(...tovrin.lines);
        tovrin = await start();
      }),
    async endTovrin(end) {
      // It may have come since the last look, and goes with Tovrin.
      await run.lookAtToast().catch(() => {});
      await end();
      await tovrin.exited;
      const wasKilled = tovrin.process.signalCode === "SIGKILL";
      await tovrin.stop().catch(({ message }: Error) => {
        // The browser and the clipboard belong to the stand-in for the shell, which was killed too.
        const rest = wasKilled ? message.replaceAll(/\n\s*(xclip|\S*\/chrom\S*) .*/g, "") : message;
        if (!rest.endsWith("behind:")) complain(rest);
      });
      // What was cut short is put into the history by the next start.
      if (wasKilled) return;
      const files = readdirSync(home, { recursive: true, encoding: "utf8" });
      const stored = run.readStored();
      const isStored = (id: string) => stored.some(({ requestId }) => requestId === id);
      // The next start tells of what has its words beside it, or was said while Tovrin closed, and puts that away.
      const unfinished = [
        ...stored.filter(({ reason }) => reason === CLOSED_MESSAGE),
        ...spoken.filter(({ isCanceled, requestId }) => !isCanceled && !isStored(requestId)),
      ];
      const isTold = (file: string) =>
        files.includes(file.replace(/\.\d+\.pcm$/, ".json")) ||
        unfinished.some(({ requestId }) => file.includes(requestId));
      const sounds = files.filter((file) => SOUND_FILE.test(file) && !isTold(file));
      if (sounds.length > 0) complain(`left sound behind: ${sounds.join(", ")}`);
    },
    async stop({ keepsHome }) {
      await tovrin.stop().catch(() => {});
      closeWindows();
      await desktop.stop();
      await cloud.stop();
      await downloads.stop();
      if (!keepsHome) rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    },
  };
  return run;
}
