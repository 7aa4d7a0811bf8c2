/*
 * Dictates one recorded sentence again and again while the development cloud drops sockets, stays
 * silent or refuses requests, then looks at the written text, the requests that arrived, the toast
 * and the history. `dictateOnce` notes in `sentBefore` where its requests begin, and
 * `uploadAnswers` counts from there. Refusals and scripted answers are queued before the dictation
 * that is to meet them. Transport and upload encoding stay as a test leaves them, so the order of
 * the tests matters.
 */
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished } from "vitest";
import { CLOUD_PATHS } from "../src/shared/cloud/protocol.ts";
import type { HistoryListItem } from "../src/shared/history/history-records.ts";
import { type DictationRun, signIn, startDictation, useTransport } from "./harness/dictation.ts";
import { dictate, speakSentences } from "./harness/spoken-dictation.ts";
import { waitFor } from "./harness/start-shell.ts";

// What a user says is never lost, never sent twice, and never answered with a riddle.

const SENTENCE = "the meeting starts at ten in the morning";
/** A busy machine drops sound at one end or the other. */
const WORDS = /meeting starts|in the morning/i;

/**
 * Made once and used for every dictation here; its `durationMs` also sets the timing of some
 * tests.
 */
const recording = speakSentences([SENTENCE]);
let run: DictationRun;
let sentBefore: number;

beforeAll(async () => {
  run = await startDictation({ sentence: SENTENCE, wav: recording.wav });
});
afterAll(() => run?.stop());
beforeEach(async () => {
  await run.desktop.clearText();
});

/** What the service answered to uploads since the last dictation began. */
const uploadAnswers = () =>
  run.cloud.received.requests
    .slice(sentBefore)
    .flatMap(({ path, status }) => (path === CLOUD_PATHS.audio ? [status] : []));

/**
 * The position is taken before the first word, so requests sent while the user still speaks count
 * as well. `inTheMiddle` is the place to disturb the connection.
 */
async function dictateOnce(inTheMiddle?: () => void): Promise<void> {
  sentBefore = run.cloud.received.requests.length;
  await dictate(run, recording, inTheMiddle);
}

/**
 * `JSON.stringify` turns the text into a string literal for the page's code, so quotes or an
 * apostrophe, as in "Tovrin's cloud", can't break it.
 */
const waitForToast = (text: string) =>
  waitFor(`the toast "${text}"`, () =>
    run.tovrin.inPage<boolean>(
      "overlay",
      `Boolean(document.querySelector(".overlay-toast")?.innerText.includes(${JSON.stringify(text)}))`,
    ),
  );

/**
 * Looks at the first item of the list and compares just the fields given in `expected`. An empty
 * list or another value means another try.
 */
const waitForEntry = (expected: Partial<HistoryListItem>) =>
  waitFor(`the entry ${JSON.stringify(expected)}`, async () => {
    const list = await run.tovrin.inPage<{ items: HistoryListItem[] }>(
      "main",
      "api.listHistory({})",
    );
    const entry = list.items[0];
    return (
      entry && Object.entries(expected).every(([key, value]) => Reflect.get(entry, key) === value)
    );
  });

it("goes on with an upload when the socket is open but silent", async () => {
  const { script, received } = run.cloud;
  // Silence is set before the sockets are cut, so that the connection made in their place opens
  // and then says nothing.
  await dictateOnce(() => {
    script.silent = true;
    run.cloud.dropSocketsFor(0);
  });
  // The service may speak again only when the upload's session is there; earlier, the live
  // connection could still bring the answer.
  await waitFor("the upload's session", () => received.sessions.at(-1)?.fallback !== undefined);
  script.silent = false;
  expect((await run.waitForText()).text).toMatch(WORDS);
  expect(uploadAnswers()).toEqual([200]);
});

it("goes on with an upload when its session ran out while the connection was gone", async () => {
  const { script } = run.cloud;
  const { sessionLifetimeMs } = script;
  // The short lifetime has to be set before the session is opened. It is put back in the middle of
  // the dictation, so that the session for the upload lives as long as usual.
  script.sessionLifetimeMs = 1500;
  await useTransport(run, "realtime");
  await dictateOnce(() => {
    script.sessionLifetimeMs = sessionLifetimeMs;
    run.cloud.dropSocketsFor(200);
  });
  expect((await run.waitForText()).text).toMatch(WORDS);
  // The text can be there before the upload's status is recorded, so its end is waited for.
  await waitFor("the upload's end", () => uploadAnswers()[0]);
  expect(uploadAnswers()).toEqual([200]);
});

it("gets an answer that was lost on its way, without asking for another", async () => {
  await useTransport(run, "realtime");
  run.cloud.script.answerNext({ breakAfterEvents: 0 });
  await dictateOnce();
  expect((await run.waitForText()).text).toMatch(WORDS);
  // The stop is sent again on the second connection of the same request. A second request or an
  // upload would have been a second answer.
  expect(run.cloud.realtimeRequests().at(-1)).toMatchObject({ connections: 2, stops: 2 });
  expect(uploadAnswers()).toEqual([]);
});

it("gets an answer that came while it was offline, in place of a second one", async () => {
  const { cloud } = run;
  // The answer is ready one second after the stop, well inside the 2200 ms without a connection.
  // The engine's wish to upload is then refused with 409, and the finished answer is fetched
  // instead.
  cloud.script.answerNext({ transcript: SENTENCE, delayMs: 1000 });
  await dictateOnce();
  await waitFor("the stop", () => cloud.realtimeRequests().at(-1)?.stops === 1);
  // Long enough for the engine to give the connection up and ask to upload instead.
  cloud.dropSocketsFor(2200);
  expect((await run.waitForText()).text).toMatch(WORDS);
  const refused = cloud.received.requests.slice(sentBefore).filter(({ status }) => status === 409);
  expect(refused.map(({ path }) => path)).toEqual([CLOUD_PATHS.session]);
  expect(uploadAnswers()).toEqual([]);
});

it("brings the words when nothing got through around the stop", async () => {
  await useTransport(run, "realtime");
  // Half the recording is still to come when the connection goes. With one of 4000 ms that makes
  // 7000 ms offline: 2000 until the stop and 5000 after it.
  await dictateOnce(() => run.cloud.goOfflineFor(recording.durationMs / 2 + 5000));
  expect((await run.waitForText()).text).toMatch(WORDS);
  expect(uploadAnswers()).toEqual([]);
});

it.each([
  { refusals: 2, road: "live, under a later session", uploads: 0 },
  { refusals: 3, road: "with an upload", uploads: 1 },
])(
  "listens on when the service is out of order, and goes on $road",
  async ({ refusals, uploads }) => {
    const { cloud, tovrin } = run;
    // Signing out and in again makes the application prepare a new session, which meets the first
    // refusal. The dictation begins only after that, with at most one refusal left in the first
    // case and two in the second.
    await tovrin.inPage("main", "api.authSignOut()");
    const sent = cloud.received.requests.length;
    cloud.script.refuseNext({ path: CLOUD_PATHS.session, status: 502, times: refusals });
    await signIn(tovrin);
    await waitFor("the session that was to be prepared", () =>
      cloud.received.requests.slice(sent).some(({ status }) => status === 502),
    );
    await dictateOnce();
    expect((await run.waitForText()).text).toMatch(WORDS);
    expect(uploadAnswers()).toHaveLength(uploads);
  },
);

it("renews the sign-in under an upload, here as WAV", async () => {
  // Both the encoding and the batch transport stay for the tests below, which count on each
  // dictation being uploaded.
  run.cloud.script.uploadEncoding = "pcm_wav";
  await useTransport(run, "batch");
  run.cloud.script.refuseNext({ path: CLOUD_PATHS.audio, status: 401 });
  await dictateOnce();
  expect((await run.waitForText()).text).toMatch(WORDS);
  // Index 1 is the second upload, the one sent after the refused sign-in was renewed.
  await waitFor("the upload's end", () => uploadAnswers()[1]);
  expect(uploadAnswers()).toEqual([401, 200]);
  expect(run.cloud.received.uploads.at(-1)?.mimeType).toBe("audio/wav");
});

it.each([
  { status: 409, code: "request_settled", toast: "Something went wrong" },
  { status: 429, code: "quota_exhausted", toast: "Account limit reached" },
  { status: 503, code: "unavailable", toast: "Tovrin's cloud has a problem" },
])("keeps what was said when the service answers $status", async ({ toast, ...refusal }) => {
  // `refusal` is what remains of the row without its toast, the status and the code. It is used up
  // by one upload, and the single status below shows that no other was tried unasked.
  run.cloud.script.refuseNext({ path: CLOUD_PATHS.audio, ...refusal });
  await dictateOnce();
  await waitForToast(toast);
  await waitForEntry({ status: "error", hasAudio: true });
  expect(uploadAnswers()).toEqual([refusal.status]);
  expect((await run.desktop.readText()).text).toBe("");
});

it("brings the words after all when the user asks for another try", async () => {
  // Works on the toast that the last case above left on the screen, and fails without it. That
  // refusal is spent, so the new try gets through.
  await run.tovrin.inPage("overlay", `document.querySelector(".overlay-toast-button").click()`);
  expect((await run.waitForText()).text).toMatch(WORDS);
  await waitForEntry({ status: "success", hasAudio: true });
});

it("says that the cloud has a problem when it opens no session, whatever it says of it", async () => {
  const { cloud, tovrin } = run;
  await tovrin.inPage("main", "api.authSignOut()");
  const message = "We are moving house.";
  // A thousand refusals outlast whatever retries there are. What remains is taken out when the
  // test ends, even if it failed, or the next tests would get no session.
  cloud.script.refuseNext({ path: CLOUD_PATHS.session, status: 503, message, times: 1000 });
  onTestFinished(() => {
    while (cloud.script.takeRefusal(CLOUD_PATHS.session));
  });
  await signIn(tovrin);
  await dictateOnce();
  await waitForToast("Tovrin's cloud has a problem");
  await waitForEntry({ status: "error", hasAudio: true });
});

it("writes the words that came with a failure", async () => {
  const transcript = { text: SENTENCE };
  run.cloud.script.refuseNext({ path: CLOUD_PATHS.audio, status: 502, message: "", transcript });
  await dictateOnce();
  expect((await run.waitForText()).text).toMatch(WORDS);
  // Whoever read that they should try again would have it twice.
  await waitForToast("Written as spoken");
  await waitForEntry({ status: "warning", hasAudio: true });
  expect(uploadAnswers()).toEqual([502]);
});

it("asks for an update once the service wants one, and leaves the service alone", async () => {
  run.cloud.script.refuseNext({ path: CLOUD_PATHS.audio, status: 426 });
  await dictateOnce();
  await waitForToast("Update Tovrin");
  await waitForEntry({ status: "error", hasAudio: true });

  const sent = run.cloud.received.requests.length;
  // The old toast has to be gone, or the second wait for the same text would end at once without
  // proving anything.
  await waitFor("the toast to go", () =>
    run.tovrin.inPage<boolean>("overlay", `!document.querySelector(".overlay-toast")`),
  );
  await run.press();
  await pause(recording.durationMs);
  await run.release();
  await waitForToast("Update Tovrin");
  // Other requests may still go out; just the paths under "/v2/ai/" must stay quiet.
  const later = run.cloud.received.requests.slice(sent).map(({ path }) => path);
  expect(later.filter((path) => path.startsWith("/v2/ai/"))).toEqual([]);
});
