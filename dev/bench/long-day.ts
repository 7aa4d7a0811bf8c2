/*
 * Lives through rounds of randomly chosen uses and faults against a real desktop and a scripted
 * cloud, and checks after each round what became of every text that was heard. `say` enters each
 * recording in `spoken`, the cloud answers it with a numbered sentence, and `settle` looks for
 * that number in the other program and in the history. Then a plain dictation shows whether the
 * app still works. Problems are collected in the report and the day goes on. The acts share
 * mutable state, so they run one at a time, except for a fault struck in the middle of a
 * dictation.
 */
import { execFile } from "node:child_process";
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as delay } from "node:timers/promises";
import { promisify } from "node:util";
import type { PublicAuthState } from "../../src/shared/cloud/account.ts";
import { CLOUD_PATHS } from "../../src/shared/cloud/protocol.ts";
import type { VoiceSessionView } from "../../src/shared/engine/session-model.ts";
import type { RendererSurface } from "../../src/shared/ipc/surface-pages.ts";
import { type Desktop, startDesktop } from "../../tests/harness/desktop.ts";
import { signIn } from "../../tests/harness/dictation.ts";
import { keepOutOfLogs } from "../../tests/harness/private-texts.ts";
import { waitFor } from "../../tests/harness/start-shell.ts";
import { startTovrin, type TovrinRun } from "../../tests/harness/start-tovrin.ts";
import type { ScriptedAnswer } from "../cloud/scripted.ts";
import { type DevCloud, startDevCloud } from "../cloud/server.ts";
import { speak } from "../cloud/spoken.ts";
import { commandOf, findTree, measureMemoryMb } from "./process-tree.ts";
import {
  type Ending,
  findEnding,
  firstRequestId,
  GOOD_ENDINGS,
  readNumbers,
  readRest,
  type SpokenText,
  type StoredRequest,
  sentenceOf,
} from "./spoken-texts.ts";

const runCommand = promisify(execFile);

const HISTORY = ".config/Tovrin-Desktop-Dev/history-v7.sqlite";
const LISTEN_TIMEOUT_MS = 6000;
const SETTLE_TIMEOUT_MS = 75_000;
const PLAIN_TIMEOUT_MS = 30_000;
const PAUSES_MS = [50, 400] as const;
const SPOKEN_MS = [900, 2600] as const;
/**
 * Refusals are drawn from this list and also cleared by it: a path refused without standing here
 * would outlast `heal`.
 */
const REFUSED_PATHS = [CLOUD_PATHS.session, CLOUD_PATHS.realtime, CLOUD_PATHS.audio];
const SOUND_FILE = /\.(wav|webm|ogg|opus|pcm)$/;

/**
 * A day with faults in the app still returns normally; `problems` is where they show, and it also
 * decides whether the home folder is kept.
 */
export interface DayReport {
  rounds: number;
  steps: Record<string, number>;
  faults: Record<string, number>;
  endings: Partial<Record<Ending, number>>;
  /** Keys that found nobody who listened, under a fault. */
  unheard: number;
  /**
   * Counts only those that were reported as saved.
   */
  meetings: number;
  memoryMb: number[];
  problems: string[];
}

/** Numbers that follow from a seed, each from 0 to 1. */
function createChance(seed: number): () => number {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    // The result stays below 1, as the largest dividend is 2 ** 32 - 1. `pick` relies on that: its
    // index never reaches the length of the list.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

type Act = () => Promise<unknown>;

/** A working day in fast motion: mixed use, mixed with faults, until the time is over. */
export async function liveLongDay(
  seed: number,
  durationMs: number,
  log: (line: string) => void,
): Promise<DayReport> {
  // The cloud's answers draw from the same row of numbers as the choice of acts, and they come
  // when requests come. So a seed fixes the numbers, but not surely who gets which one.
  const chance = createChance(seed);
  const between = ([least, most]: readonly [number, number]) => least + chance() * (most - least);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(chance() * items.length)] as Item;

  const home = mkdtempSync(join(tmpdir(), "tovrin-long-day-"));
  const cloud: DevCloud = await startDevCloud({ port: 0 });
  const desktop: Desktop = await startDesktop();
  const microphone = join(desktop.folder, "microphone.wav");
  writeFileSync(microphone, speak("the meeting starts at ten in the morning and ends at noon").wav);
  cloud.script.copilotQuestions = Number.POSITIVE_INFINITY;

  const report: DayReport = {
    ...{ rounds: 0, steps: {}, faults: {}, endings: {}, unheard: 0, meetings: 0 },
    ...{ memoryMb: [], problems: [] },
  };
  // What was heard since the last `settle`, which judges these and empties the list. Acts change
  // the entries while they run, for example to mark one as canceled.
  const spoken: SpokenText[] = [];
  // From a request's first id to the number in its sentence. It is never emptied, so a number
  // stands for one text through the whole day.
  const numbers = new Map<string, number>();
  /** What stood in the other program in earlier rounds. */
  const written: number[] = [];
  // Each entry spoils one answer: `answerTo` takes them from the front, and `heal` throws away
  // what is left.
  let moods: ScriptedAnswer[] = [];
  let healers: (() => void)[] = [];
  // Replaced whenever the app is killed or quits. The helpers read the variable at each call, so
  // they always reach the present run.
  let tovrin = await start();
  let story = "";
  // The latest moment at which a lost connection is back. `heal` can't end such a loss early, so
  // `settle` waits for this.
  let onlineAtMs = 0;

  const complain = (problem: string) => {
    report.problems.push(`round ${report.rounds}: ${problem}`);
    log(`  PROBLEM ${problem}`);
  };
  const count = (table: Record<string, number>, name: string) => {
    table[name] = (table[name] ?? 0) + 1;
  };

  // Whoever asks first gives the number, be it the cloud or the wait for the recording. With 4 ids
  // known a new one gets 5, while an id that leads back to a known first one keeps its old number.
  // The sentence is kept out of the logs before anybody can say it.
  function numberOf(requestId: string): number {
    const first = firstRequestId(requestId);
    const number = numbers.get(first) ?? numbers.size + 1;
    if (!numbers.has(first)) keepOutOfLogs(sentenceOf(number));
    numbers.set(first, number);
    return number;
  }
  cloud.script.answerTo = (requestId) => {
    const sentence = sentenceOf(numberOf(requestId));
    const isForPanel = spoken.some((text) => text.requestId === requestId && text.isForPanel);
    // The mood is spread last, so it can override any of these fields. Whether the text is for the
    // panel is looked up only now, so an act has to mark it while the recording still runs.
    return {
      transcript: sentence,
      content: sentence,
      delivery: isForPanel ? "display" : "insert",
      delayMs: between([50, 2000]),
      ...moods.shift(),
    };
  };

  const inPage = <Answer>(surface: RendererSurface, code: string) =>
    tovrin.inPage<Answer>(surface, code);
  /** A page that was killed a moment ago answers nothing. */
  const tryInPage = <Answer>(surface: RendererSurface, code: string) =>
    Promise.race([inPage<Answer>(surface, code).catch(() => undefined), delay(3000, undefined)]);

  function readStored(): StoredRequest[] {
    const history = new DatabaseSync(join(home, HISTORY), { readOnly: true, timeout: 3000 });
    const columns = `request_id AS requestId, status, coalesce(audio_size_bytes, 0) AS audioSize,
      coalesce(final_text, '') || coalesce(original_text, '') AS words,
      coalesce(error_message, '') || coalesce(warning_message, '') AS reason`;
    // A query that fails, for instance on a lock that outlasts the 3 seconds, counts as nothing
    // stored yet; `settle` simply asks again.
    try {
      const rows = history.prepare(`SELECT ${columns} FROM request_runs ORDER BY id`).all();
      return rows as unknown as StoredRequest[];
    } catch {
      return [];
    } finally {
      history.close();
    }
  }

  // The home is the same each time, so a new run finds the history of the one before. Keys struck
  // before the awaited line would find nobody who listens.
  async function start(): Promise<TovrinRun> {
    const env = { ...desktop.env, TOVRIN_CLOUD_BASE_URL: cloud.baseUrl };
    const run = startTovrin({ home, microphone, env });
    await run.waitForLine('"stage":"hotkey-ready"', 40_000);
    return run;
  }
  async function signInAgain(): Promise<void> {
    const state = await inPage<PublicAuthState>("main", "api.getAuthState()");
    if (!state.isAuthenticated) await signIn(tovrin);
  }
  /** However it ended: no process of it may be there afterwards. */
  async function finish(): Promise<void> {
    const wasKilled = tovrin.process.signalCode === "SIGKILL";
    await tovrin.stop().catch(({ message }: Error) => {
      // The browser and the clipboard belong to the stand-in for the shell, which was killed too.
      const rest = wasKilled ? message.replaceAll(/\n\s*(xclip|\S*\/chrom\S*) .*/g, "") : message;
      // Once the expected processes are cut out, a message that named no others ends with its
      // heading, and that is no problem.
      if (!rest.endsWith("behind:")) complain(rest);
    });
    // What was cut short is put into the history by the next start.
    if (wasKilled) return;
    const sounds = readdirSync(home, { recursive: true, encoding: "utf8" }).filter((file) =>
      SOUND_FILE.test(file),
    );
    if (sounds.length > 0) complain(`left sound behind: ${sounds.join(", ")}`);
  }

  const strike = async (...keys: string[]) => {
    await desktop.keyDown(...keys);
    await delay(30);
    await desktop.keyUp(...keys.toReversed());
  };

  // Takes only a recording whose id isn't in `spoken` yet, so an earlier session that is still
  // shown isn't taken for the new one. The text is entered before it is returned, so it is judged
  // even if the rest of the act fails.
  async function untilListening(): Promise<SpokenText | null> {
    const deadline = Date.now() + LISTEN_TIMEOUT_MS;
    while (Date.now() < deadline) {
      const code = "api.getEngineState().then((state) => state.voiceSession?.active ?? null)";
      const active = await tryInPage<VoiceSessionView | null>("main", code);
      const requestId = active?.phase === "recording" ? active.requestId : "";
      if (requestId && !spoken.some((text) => text.requestId === requestId)) {
        const text: SpokenText = {
          ...{ requestId, number: numberOf(requestId), story },
          ...{ isCanceled: false, isForPanel: false, isRetried: false },
        };
        spoken.push(text);
        return text;
      }
      await delay(20);
    }
    return null;
  }

  /** Speaks, perhaps while something happens, and answers what was said when anybody listened. */
  async function say(
    begin: Act,
    end: Act,
    inTheMiddle?: (text: SpokenText) => Promise<unknown>,
  ): Promise<SpokenText | null> {
    await begin();
    const text = await untilListening();
    if (!text) report.unheard += 1;
    await delay(text ? between(SPOKEN_MS) : 0);
    if (text && inTheMiddle) {
      await inTheMiddle(text);
      await delay(between([0, 1200]));
    }
    // Done even when nobody listened, as otherwise the keys would stay down for the next act.
    await end();
    return text;
  }
  const press = () => desktop.keyDown("ctrl", "super");
  const release = () => desktop.keyUp("ctrl", "super");
  const dictate = (inTheMiddle?: (text: SpokenText) => Promise<unknown>) =>
    say(press, release, inTheMiddle);
  const endLatched = () => strike("ctrl", "super");

  // The script changes first, so the new sign-in already meets the new transport.
  async function setTransport(transport: "realtime" | "batch"): Promise<void> {
    cloud.script.transport = transport;
    await inPage("main", "api.authSignOut()");
    await signIn(tovrin);
  }

  // The weight is a share of the draws: they add up to 28, so a row of dictations comes 8 times in
  // 28. `faults` is declared further down, which works because no act runs before both lists
  // exist.
  const uses: [name: string, weight: number, act: Act][] = [
    [
      "dictations in a row",
      8,
      async () => {
        // One to four dictations, each with a chance of one in five that a fault strikes while it
        // is being recorded.
        for (let left = 1 + Math.floor(chance() * 4); left > 0; left -= 1) {
          await dictate(async () => chance() < 0.2 && perform(report.faults, faults));
          await delay(between(PAUSES_MS));
        }
      },
    ],
    ["hands-free", 3, () => say(() => strike("ctrl", "super", "space"), endLatched)],
    [
      "question",
      3,
      () =>
        say(
          () => strike("ctrl", "super", "c"),
          endLatched,
          async (text) => {
            text.isForPanel = chance() < 0.3;
          },
        ),
    ],
    [
      "cancel",
      3,
      () =>
        dictate(async (text) => {
          // Marked before the page is told, so the mark stands even if that call fails.
          text.isCanceled = true;
          await inPage("overlay", `api.overlayAction({ type: "cancel" })`);
        }),
    ],
    [
      "slip of the key",
      2,
      async () => {
        await press();
        await delay(between([20, 150]));
        await release();
      },
    ],
    [
      "rewrite",
      2,
      () => dictate(() => inPage("overlay", `api.overlayAction({ type: "toggle_improve" })`)),
    ],
    [
      "retry",
      2,
      async () => {
        // The rows are ordered by id, so this is the newest failure that still has sound to send
        // again.
        const failed = readStored().findLast(
          ({ status, audioSize }) => status === "error" && audioSize > 0,
        );
        if (!failed) return;
        const { requestId } = failed;
        const text = spoken.find((other) => other.requestId === firstRequestId(requestId));
        // A retried text may be written after later ones, so `settle` leaves it out when it checks
        // the order.
        if (text) text.isRetried = true;
        const action = { kind: "retry", label: "Retry", requestId };
        const code = `api.overlayAction(${JSON.stringify({ type: "toast_click", action })})`;
        await inPage("overlay", code);
      },
    ],
    [
      "settings",
      2,
      async () => {
        const permissionMode = pick(["continuous", "per_recording"]);
        const change = { app: { microphone: { permissionMode } } };
        await inPage("main", `api.saveConfig(${JSON.stringify(change)})`);
      },
    ],
    [
      "sleep and wake",
      1,
      async () => {
        await tovrin.shell.power("suspend");
        await delay(between([300, 2000]));
        await tovrin.shell.power("resume");
      },
    ],
    ["new sign-in", 1, () => setTransport(pick(["realtime", "batch"]))],
    ["meeting", 1, holdMeeting],
  ];

  // Each wait throws when its time is over. `perform` only logs that, so a meeting that fails
  // shows as one missing from `meetings`.
  async function holdMeeting(): Promise<void> {
    const meeting = () =>
      inPage<{ meeting?: { isMeetingActive: boolean; statusText: string } }>(
        "main",
        "api.getEngineState()",
      ).then((state) => state.meeting);
    await inPage("main", `api.invokeEngine("setMeetingCaptureMode", ["microphone"])`);
    await inPage("main", `api.invokeEngine("toggleMeeting", [])`);
    await waitFor("the meeting", async () => (await meeting())?.isMeetingActive, 8000);
    await delay(between([2000, 5000]));
    await inPage("main", `api.invokeEngine("toggleMeeting", [])`);
    await waitFor("the saved meeting", async () => (await meeting())?.statusText === "Saved");
    report.meetings += 1;
  }

  const heal = () => {
    for (const healer of healers) healer();
    healers = [];
    moods = [];
    // Takes refusals until none is left, since one draw can queue up to four of them.
    for (const path of REFUSED_PATHS) while (cloud.script.takeRefusal(path));
  };
  /** A fault that ends by itself, or with the round. */
  const forAWhile = (begin: () => void, end: () => void, longestMs = 6000) => {
    begin();
    const timer = setTimeout(end, between([300, longestMs]));
    // The healer stays in the list after the timer has fired, so `end` may run twice and has to
    // bear it. That is why the locked history looks at `isOpen` before it closes.
    healers.push(() => {
      clearTimeout(timer);
      end();
    });
  };
  const loseConnection = async (lose: (durationMs: number) => void, longestMs: number) => {
    const durationMs = between([200, longestMs]);
    // A shorter loss must not bring the moment forward: with one until second 8, another that
    // starts at second 5 and lasts 2 leaves it at 8.
    onlineAtMs = Math.max(onlineAtMs, Date.now() + durationMs);
    lose(durationMs);
  };
  const limitFiles = (bytes: string) =>
    void runCommand("prlimit", ["--pid", `${tovrin.process.pid}`, `--fsize=${bytes}:`]).catch(
      () => {},
    );
  const crash = async (surface: RendererSurface) =>
    tovrin.shell.crash((await tovrin.window(surface)).id);

  // Weighted like the uses; these add up to 18, so a lost connection comes 3 times in 18.
  const faults: [name: string, weight: number, act: Act][] = [
    ["lost connection", 3, () => loseConnection(cloud.dropSocketsFor, 4000)],
    ["offline", 2, () => loseConnection(cloud.goOfflineFor, 8000)],
    [
      "refusal",
      3,
      async () => {
        const path = pick(REFUSED_PATHS);
        const status = pick([401, 429, 500, 502, 503]);
        cloud.script.refuseNext({ path, status, times: pick([1, 2, 4]) });
      },
    ],
    [
      "broken answer",
      2,
      async () => {
        const error = { code: "unavailable", message: "Out of order." };
        // Either the answer breaks off after so many events, or it is an error from the start.
        moods.push(pick<ScriptedAnswer>([{ breakAfterEvents: pick([0, 1, 2]) }, { error }]));
      },
    ],
    [
      "silent service",
      1,
      async () => {
        const mood = pick(["silent", "hangs"] as const);
        const set = (value: boolean) => () => {
          cloud.script[mood] = value;
        };
        forAWhile(set(true), set(false));
      },
    ],
    ["killed engine page", 1, () => crash("engine")],
    ["killed page", 1, () => crash(pick(["overlay", "overlay-preview", "main"]))],
    [
      "killed key listener",
      1,
      async () => {
        // Found by its command line among the processes below the app's own.
        const pid = findTree(Number(tovrin.process.pid)).find((candidate) =>
          commandOf(candidate).includes("global-key-listener"),
        );
        if (pid) process.kill(pid, "SIGKILL");
      },
    ],
    [
      "killed controller",
      1,
      async () => {
        // Faults end before the app does, so that none of their timers reaches into the next run.
        // The process has to be gone before `finish` looks for what it left, and only then may a
        // new one use the same home.
        heal();
        tovrin.process.kill("SIGKILL");
        await tovrin.exited;
        await finish();
        tovrin = await start();
      },
    ],
    [
      "quit",
      1,
      async () => {
        heal();
        await tovrin.shell.quit();
        await tovrin.exited;
        await finish();
        tovrin = await start();
      },
    ],
    [
      "locked history",
      1,
      async () => {
        const other = new DatabaseSync(join(home, HISTORY));
        forAWhile(
          () => other.exec("BEGIN IMMEDIATE"),
          () => other.isOpen && other.close(),
        );
      },
    ],
    [
      "full disk",
      1,
      async () =>
        forAWhile(
          () => limitFiles("0"),
          () => limitFiles("unlimited"),
        ),
    ],
  ];

  const choose = (acts: typeof uses) => {
    // Puts each act into the bag as often as its weight says, so an even pick from the bag is a
    // weighted one.
    const bag = acts.flatMap((act) => Array<typeof act>(act[1]).fill(act));
    return pick(bag);
  };
  async function perform(table: Record<string, number>, acts: typeof uses): Promise<void> {
    const [name, , act] = choose(acts);
    count(table, name);
    // Added before the act runs, because a text copies the story when its recording is found. So
    // it tells of everything up to and including the act that it belongs to.
    story += `, ${name}`;
    log(`  ${name}`);
    try {
      await act();
    } catch (error) {
      // A page that was just killed can't be told anything: the round's end shows what it cost.
      log(`  (${name}: ${String(error).slice(0, 160)})`);
    }
  }

  // The order matters: faults are ended and the connection is back before anything is judged, and
  // the lists are emptied only after the last check. The wait is over as soon as all endings are
  // good, or after 75 seconds.
  async function settle(): Promise<void> {
    heal();
    await delay(Math.max(0, onlineAtMs - Date.now()));
    const readEndings = async () => {
      const now = [...written, ...readNumbers((await desktop.readText()).text)];
      const stored = readStored();
      return spoken.map((text) => ({ text, ending: findEnding(text, now, stored) }));
    };
    const isGood = (ending: Ending) => (GOOD_ENDINGS as readonly Ending[]).includes(ending);
    const deadline = Date.now() + SETTLE_TIMEOUT_MS;
    let endings = await readEndings();
    while (endings.some(({ ending }) => !isGood(ending)) && Date.now() < deadline) {
      await delay(250);
      endings = await readEndings();
    }
    // What was kept may still be on its way, after a retry.
    await delay(2500);
    // Read once more, as a late text can turn a good ending into another one.
    endings = await readEndings();
    for (const { text, ending } of endings) {
      count(report.endings as Record<string, number>, ending);
      if (!isGood(ending))
        complain(`${ending}: ${text.requestId}, remark ${text.number}${text.story}`);
    }
    const { text } = await desktop.readText();
    const rest = readRest(text);
    if (rest) complain(`nobody said: ${JSON.stringify(rest)}`);
    const here = readNumbers(text);
    // Compares the numbers in the order spoken with the order in the program. If 5, 6 and 7 were
    // spoken and 6 was retried, "5 7 6" passes, as both sides are 5,7. "7 5" fails, and so does a
    // 5 that stands there twice.
    const inOrder = spoken.filter(({ isRetried, number }) => !isRetried && here.includes(number));
    const order = inOrder.map(({ number }) => number);
    const found = here.filter((number) => order.includes(number));
    if (`${order}` !== `${found}`) complain(`out of order: ${found}, spoken as ${order}`);
    written.push(...here);
    // Emptied in place, because the cloud's answers and the acts hold on to this very array.
    spoken.length = 0;
    await desktop.clearText();
  }

  async function dictatePlainly(): Promise<void> {
    // A round may have left the app signed out or with a panel open, and either could spoil a
    // dictation that has to work.
    await signInAgain();
    await tryInPage("copilot-panel", "api.copilotChatClosePanel()");
    // A page that was killed a moment ago may take some seconds to be back.
    const text = (await dictate()) ?? (await dictate());
    if (!text) return complain("a plain dictation was not heard");
    try {
      await waitFor(
        "the text",
        async () => readNumbers((await desktop.readText()).text).includes(text.number),
        PLAIN_TIMEOUT_MS,
      );
    } catch {
      complain(`a plain dictation was not written: ${text.requestId}`);
    }
  }

  try {
    await signIn(tovrin);
    const endsAt = Date.now() + durationMs;
    while (Date.now() < endsAt) {
      report.rounds += 1;
      story = "";
      log(`round ${report.rounds}`);
      // Three to eight acts in a round, about four in ten of them faults.
      for (let left = 3 + Math.floor(chance() * 6); left > 0; left -= 1) {
        if (chance() < 0.4) await perform(report.faults, faults);
        else await perform(report.steps, uses);
      }
      // Settled twice: first so that the plain dictation starts with an empty field and no open
      // texts, then to judge that dictation by itself. The new story keeps the round's faults from
      // being named with it.
      await settle();
      story = ", plainly";
      await dictatePlainly();
      await settle();
      // Measured when the round has settled, so the values of different rounds can be compared.
      report.memoryMb.push(Math.round(measureMemoryMb(Number(tovrin.process.pid))));
    }
    await finish();
  } finally {
    // Also reached after an error, when timers of faults may still be running.
    heal();
    await desktop.stop();
    await cloud.stop();
    if (report.problems.length === 0) rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    else log(`The folder of this day stays: ${home}`);
  }
  return report;
}
