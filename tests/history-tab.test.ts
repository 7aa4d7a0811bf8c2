/*
 * Tries the History tab in a browser page, with a script in place of the application behind it.
 * `openHistory` opens a page on the shared stage, puts a history into it with `keepHistory` and
 * only then lets the page's own code arrive, so that its first question already finds an answer.
 * The tests then press and click like a user, or change `stored` and `script.answers` inside the
 * page and send the events that tell of a change. Entries are numbered downwards from the newest,
 * and the tests count on that order and on pages of 20.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { IDLE_STATUS } from "../renderer/main/state/meeting-ui-store.ts";
import { ENTITLEMENT_KEYS, signedOutAuthState } from "../src/shared/cloud/account.ts";
import type {
  HistoryListItem,
  HistoryListParams,
  MeetingListItem,
} from "../src/shared/history/history-records.ts";
import { DEFAULT_CONFIG } from "../src/shared/settings/config-defaults.ts";
import { findAccessibilityFaults } from "./accessibility.ts";
import { createMainPageStage, type OpenOptions } from "./scripted-main-page.ts";

/**
 * Signed in with every entitlement, so that the tab is there. One test goes back to
 * `signedOutAuthState()` to make it vanish.
 */
const SIGNED_IN = {
  ...signedOutAuthState(),
  isAuthenticated: true,
  entitlements: Object.fromEntries(ENTITLEMENT_KEYS.map((key) => [key, true])),
};

/**
 * Lets functions that run in the page name `stored` directly. The variable exists only there, not
 * in the test's own process, so tests reach it through `page.evaluate`.
 */
declare global {
  var stored: {
    requests: HistoryListItem[];
    meetings: MeetingListItem[];
    /** Lists are answered when this settles. */
    listsArrive?: Promise<void>;
  };
}

/** Runs in the page: its history is kept as the controller would keep it. */
function keepHistory([requestCount, meetingCount]: [number, number]): void {
  // The function is sent to the page as text, so it can use only its argument, what it declares
  // itself and what is global there. A count of 3 gives the numbers 3, 2, 1: the newest comes
  // first.
  const build = <Item>(count: number, make: (id: number) => object) =>
    Array.from({ length: count }, (_, index) => make(count - index) as Item);
  // The number decides the outcome: 4, 9 and 14 failed, 3, 8 and 13 carry a warning, and the
  // others simply succeeded. The text names the number, by which `rowOf` finds an entry.
  const request = (id: number) => ({
    id,
    requestId: `request-${id}`,
    mode: "dictation",
    status: id % 5 === 4 ? "error" : "success",
    startedAt: new Date(2026, 0, 5, 10, id % 60).toISOString(),
    durationMs: 900,
    finalText: `What was said as number ${id}.`,
    originalText: `uh what was said as number ${id}`,
    errorMessage: id % 5 === 4 ? "fetch failed" : null,
    warningMessage: id % 5 === 3 ? "The rewrite took too long." : null,
    windowInfoJson: JSON.stringify({ processName: "mail", title: "To Robin", pid: 7 }),
    hasAudio: true,
    audioSizeBytes: 2048,
    audioMimeType: "audio/wav",
    screenshotSizeBytes: null,
  });
  // Each meeting lasts from 9 to 10 o'clock UTC, which is the hour in `durationMs`.
  const meeting = (id: number) => ({
    id,
    createdAt: "2026-01-05 10:00:00",
    startedAt: "2026-01-05T09:00:00.000Z",
    completedAt: "2026-01-05T10:00:00.000Z",
    durationMs: 3_600_000,
    finalText: `Speaker 1: This is meeting ${id}.`,
    speakerCount: 1,
  });
  globalThis.stored = {
    requests: build(requestCount, request),
    meetings: build(meetingCount, meeting),
  };
  // Requests and meetings are served alike. What is in `more` comes only with a single entry, so
  // the page has to fetch an entry to get its sound or its speakers' names. Deleting and clearing
  // change the stored array itself, and the next list shows it.
  const serve = (kind: "requests" | "meetings", more: object) => ({
    async list({ limit = 100, offset = 0 }: HistoryListParams) {
      // Usually undefined, which holds nothing up. The slice is taken after the wait, so a delayed
      // answer shows what is stored by then.
      await stored.listsArrive;
      // `total` counts everything, not just this page: of 21 entries, offset 20 with limit 20
      // gives one item and a total of 21.
      return { items: stored[kind].slice(offset, offset + limit), total: stored[kind].length };
    },
    get(id: number) {
      const item = stored[kind].find((entry) => entry.id === id);
      return { item: item ? { ...item, ...more } : null };
    },
    delete(id: number) {
      const index = stored[kind].findIndex((entry) => entry.id === id);
      return { success: true, deleted: stored[kind].splice(index, 1).length };
    },
    clear: () => ({ success: true, deleted: stored[kind].splice(0).length }),
  });
  const requests = serve("requests", { audioBytes: new Uint8Array(2048), screenshotBytes: null });
  // The tests look for these as "Speaker 1: Ada" and "overlap: 3".
  const meetings = serve("meetings", {
    speakerNamesJson: `{"Speaker 1":"Ada"}`,
    diagnosticsJson: `{"suppressionReasons":{"overlap":3}}`,
  });
  Object.assign(script.answers, {
    listHistory: requests.list,
    getHistoryEntry: requests.get,
    deleteHistoryEntry: requests.delete,
    clearHistory: requests.clear,
    listMeetings: meetings.list,
    getMeetingEntry: meetings.get,
    deleteMeetingEntry: meetings.delete,
    clearMeetingEntries: meetings.clear,
  });
}

/**
 * One stage for all tests; each of them opens and closes a page of its own.
 */
let stage: Awaited<ReturnType<typeof createMainPageStage>>;
beforeAll(async () => {
  stage = await createMainPageStage();
});
// The stage is missing if setting it up failed, and that failure should be the one reported.
afterAll(() => stage?.close());

interface HistoryOptions extends Pick<OpenOptions, "context"> {
  requests?: number;
  meetings?: number;
  answers?: object;
}

async function openHistory({ requests = 0, meetings = 0, answers, context }: HistoryOptions) {
  // Holds the page's code back. If it ran at once, it could ask for the history before there are
  // answers.
  const { promise: codeArrives, resolve: deliverCode } = Promise.withResolvers<void>();
  const page = await stage.open({
    codeArrives,
    ...(context ? { context } : {}),
    answers: {
      getAuthState: SIGNED_IN,
      getConfig: DEFAULT_CONFIG,
      getRuntimePolicy: {},
      getEngineState: {},
      invokeEngine: { ok: true, value: null },
      activityOperation: { kind: "meetings", items: [], total: 0, draft: null },
    },
  });
  await page.evaluate(keepHistory, [requests, meetings] as [number, number]);
  // Comes after `keepHistory`, so a test's own answers replace the usual ones. They are sent to
  // the page as data and can't be functions. `void` keeps the evaluation from sending all answers
  // back.
  await page.evaluate((more) => void Object.assign(script.answers, more), answers ?? {});
  deliverCode();
  await page.getByRole("tab", { name: "History" }).click();
  return page;
}

const heading = (page: Page) => page.getByRole("heading", { name: /^(Request|Meeting) #/ });
/**
 * The full stop belongs to the search: "number 1." is not found in "number 11." or "number 21.".
 * The first button opens the entry; the row's menu has another.
 */
const rowOf = (page: Page, id: number) =>
  page
    .getByRole("listitem")
    .filter({ hasText: `number ${id}.` })
    .getByRole("button")
    .first();
/**
 * Looks only inside the History view and passes over what is hidden there, since the same words
 * may stand in a part that doesn't show.
 */
const shown = (page: Page, text: string) =>
  page.locator("#view-history").getByText(text, { exact: true }).filter({ visible: true });
/**
 * When the element with the focus is removed, the browser falls back to the body, and somebody at
 * the keyboard has lost their place.
 */
const hasFocus = (page: Page) => page.evaluate(() => document.activeElement !== document.body);

it("cuts no badge, however long the date beside it", async () => {
  const item = { mode: "transcription", status: "success", finalText: "" };
  // 2 minutes to 11 in the evening, this year and in another.
  const items = [new Date().getFullYear(), 2020].map((year, id) => {
    // Months count from 0, so 8 is September, one of the longest names a date can have.
    const startedAt = new Date(year, 8, 28, 22, 58).toISOString();
    return { ...item, id: id + 1, startedAt };
  });
  const page = await openHistory({ answers: { listHistory: { items, total: 2 } } });
  const badges = page.locator("#view-history li").getByText("transcription");
  // `all()` below doesn't wait, and without rows the loop would check nothing and pass.
  await expect.poll(() => badges.count()).toBe(2);
  for (const badge of await badges.all()) {
    // How many pixels the badge sticks out to the left of its parent. With the parent at 300 and
    // the badge at 292 it is 8, and the test fails; a badge inside gives 0 or less. Below 1 is
    // left to rounding.
    const hidden = await badge.evaluate((it) => {
      const room = it.parentElement?.getBoundingClientRect();
      return (room?.left ?? Infinity) - it.getBoundingClientRect().left;
    });
    expect(hidden).toBeLessThan(1);
  }
  await page.close();
});

it("opens the newest request on each visit, unless somebody is quicker to choose another", async () => {
  const page = await openHistory({ requests: 3 });
  await expect.poll(() => heading(page).textContent()).toBe("Request #3");
  await rowOf(page, 1).click();
  expect(await heading(page).textContent()).toBe("Request #1");

  // Leaves the tab, adds a newer entry and comes back, with the lists held up until the page gets
  // a "lists" event. That opens the gap in which somebody may be quicker.
  const comeBackToSomethingNew = async (id: number) => {
    await page.getByRole("tab", { name: "Dictation" }).click();
    await page.evaluate((newId) => {
      const [last] = stored.requests;
      if (last) stored.requests.unshift({ ...last, id: newId, finalText: `As number ${newId}.` });
      stored.listsArrive = new Promise((resolve) => {
        globalThis.addEventListener("lists", () => resolve(), { once: true });
      });
    }, id);
    await page.getByRole("tab", { name: "History" }).click();
  };
  const letListsArrive = async (id: number) => {
    await page.evaluate(() => dispatchEvent(new Event("lists")));
    await rowOf(page, id).waitFor();
  };

  await comeBackToSomethingNew(4);
  // Until the new list is there, the entry from the last visit stays open; then the newest takes
  // its place.
  expect(await heading(page).textContent()).toBe("Request #1");
  await letListsArrive(4);
  await expect.poll(() => heading(page).textContent()).toBe("Request #4");

  await comeBackToSomethingNew(5);
  // Chosen from the old list while the new one is still on its way, so this choice has to stand.
  await rowOf(page, 2).click();
  await letListsArrive(5);
  // Three entries and two added ones. Once the count shows, the late list has been taken in, and
  // the heading can be checked for having stayed.
  await shown(page, "5 entries").waitFor();
  expect(await heading(page).textContent()).toBe("Request #2");
  await page.close();
});

it("turns to the page before when the last one loses its only entry", async () => {
  // One more than fits on a page, so the second page holds only request #1.
  const page = await openHistory({ requests: 21 });
  await page.getByText("Page 1 of 2").waitFor();
  // Keys instead of clicks from here on, because the test also follows where the focus goes.
  await page.getByRole("button", { name: "Next page" }).press("Enter");
  await expect.poll(() => heading(page).textContent()).toBe("Request #1");
  expect(await hasFocus(page)).toBe(true);

  // The next stop after the row is the button of its menu.
  await rowOf(page, 1).press("Tab");
  await page.keyboard.press("Enter");
  await page.getByRole("menuitem", { name: "Delete" }).press("Enter");
  await page.getByText("This will permanently remove request #1 from local history.").waitFor();
  await page.getByRole("button", { name: "Delete entry" }).press("Enter");
  // The second page no longer exists, so the first one shows and its newest entry opens.
  await expect.poll(() => heading(page).textContent()).toBe("Request #21");
  await shown(page, "20 entries").waitFor();
  expect(await page.getByRole("button", { name: "Next page" }).count()).toBe(0);
  // An open dialog has the focus itself; only after it has gone does the check tell something.
  await page.getByRole("alertdialog").waitFor({ state: "hidden" });
  expect(await hasFocus(page)).toBe(true);
  await page.close();
});

it("lets nobody lose an older request to a newer one, or to its own retry", async () => {
  const page = await openHistory({ requests: 45 });
  // Saves a newer request as the application would: first into the history, then with an event
  // that makes the page ask again.
  const save = (id: number) =>
    page.evaluate((id) => {
      const newest = stored.requests[0] as HistoryListItem;
      stored.requests.unshift({ ...newest, id, finalText: `What was said as number ${id}.` });
      script.send("onHistoryChanged", "requests");
    }, id);
  await heading(page).getByText("#45").waitFor();
  // Nobody has chosen an entry yet, so the view may follow the newest. After the click on #25 it
  // may not.
  await save(46);
  await save(47);
  await heading(page).getByText("#47").waitFor();

  await page.getByRole("button", { name: "Next page" }).click();
  await rowOf(page, 25).click();
  await save(48);
  await page.evaluate(() => {
    script.answers.invokeEngine = { ok: true, value: { status: "success", historyPayload: {} } };
    // A retry moves its entry to the front. The order becomes 25, 48, 47 and so on, so the second
    // page runs from 29 to 9 without 25.
    script.answers.updateHistoryEntry = (id: number) => {
      const index = stored.requests.findIndex((entry) => entry.id === id);
      stored.requests.unshift(...stored.requests.splice(index, 1));
      script.send("onHistoryChanged", "requests");
      return { success: true, updated: 1 };
    };
  });
  await page.getByRole("button", { name: "Retry from audio" }).click();
  await shown(page, "Retry completed successfully.").waitFor();
  // The row leaves the second page, but the entry stays open, also after turning back to the first
  // page where the newest ones are.
  await rowOf(page, 25).waitFor({ state: "detached" });
  await heading(page).getByText("#25").waitFor();
  await page.getByRole("button", { name: "Previous page" }).click();
  await rowOf(page, 48).waitFor();
  await heading(page).getByText("#25").waitFor();
  await page.close();
});

it("clears the list that shows, and doesn't ask again after the next sign-in", async () => {
  const page = await openHistory({ requests: 2, meetings: 2 });
  await heading(page).waitFor();
  // The last tab of this name is the one within the History view.
  await page.getByRole("tab", { name: "Meetings", exact: true }).last().click();
  await expect.poll(() => heading(page).last().textContent()).toBe("Meeting #2");
  // Its speakers were not told apart.
  const saved = page.locator("[data-speaker]");
  expect(await saved.allTextContents()).toEqual(["[00:00] Speaker 1: This is meeting 2."]);
  await page.getByRole("button", { name: "Clear meeting history" }).click();
  await page.getByRole("alertdialog", { name: "Clear meeting history?" }).waitFor();
  await page.evaluate(() => {
    // Wraps the usual answer so that clearing lasts until the "cleared" event. Otherwise the
    // notice about its progress could be gone before anybody looks.
    const clear = script.answers.clearMeetingEntries as () => unknown;
    script.answers.clearMeetingEntries = async () => {
      await new Promise((resolve) => addEventListener("cleared", resolve, { once: true }));
      return clear();
    };
  });
  await page.getByRole("button", { name: "Clear history" }).click();
  await page.getByText("Clearing history…").waitFor();
  await page.evaluate(() => dispatchEvent(new Event("cleared")));
  await page.getByText("Meeting history cleared.").waitFor();
  await page.getByText("No past meetings yet").waitFor();
  // The button that asked has the focus back, and needs no explanation for it.
  await page.getByRole("alertdialog").waitFor({ state: "detached" });
  expect(await page.getByRole("tooltip").count()).toBe(0);
  // Only the meetings were shown, so the requests have to be untouched.
  expect(await page.evaluate(() => stored.requests.length)).toBe(2);

  const signInAs = (state: object) =>
    page.evaluate((next) => script.send("onAuthStateChanged", next), state);
  await signInAs(signedOutAuthState());
  // Waits until the tab has really gone; otherwise the second sign-in might find the old view
  // still in place.
  await page.getByRole("tab", { name: "History" }).waitFor({ state: "detached" });
  await signInAs(SIGNED_IN);
  await page.getByRole("tab", { name: "History" }).click();
  // The choice of Meetings outlives the sign-out, but the question about clearing must not come
  // back with it.
  await page.getByText("No past meetings yet").waitFor();
  expect(await page.getByRole("alertdialog").count()).toBe(0);
  await page.close();
});

it("keeps a text in sight when its retry or its deletion fails", async () => {
  const page = await openHistory({
    requests: 2,
    answers: { deleteHistoryEntry: { success: false, deleted: 0, error: "disk I/O error" } },
  });
  await heading(page).waitFor();
  const refusal = { ok: false, error: "The voice engine is starting. Try again in a moment." };
  // Without an answer the call stays open, and the functions that settle it gather in
  // `script.waiting`. The test can so look around while a retry is running.
  await page.evaluate(() => void delete script.answers.invokeEngine);
  await page.getByRole("button", { name: "Retry from audio" }).press("Enter");
  await page.getByRole("button", { name: "Retrying..." }).waitFor();
  await rowOf(page, 1).click();
  // The retry of #2 still runs, so the button is disabled for #1 too. The key press must do
  // nothing, which the count of calls shows later.
  await page.getByRole("button", { name: "Retry from audio", disabled: true }).press("Enter");
  await rowOf(page, 2).click();
  await page.waitForFunction(() => script.waiting.invokeEngine);
  await page.evaluate((answer) => {
    for (const settle of script.waiting.invokeEngine ?? []) settle(answer);
  }, refusal);
  await page.getByRole("alert").filter({ hasText: "Try again" }).waitFor();
  // The paragraph of the open entry, by its whole text, so that the row in the list is not taken
  // for it.
  const text = page.locator("#view-history p", { hasText: /^What was said as number 2.$/ });
  expect(await text.isVisible()).toBe(true);
  // A recorded call holds the member, the name of the engine's operation and its arguments.
  const retries = await page.evaluate(() =>
    script.calls.filter(
      ([member, name]) => member === "invokeEngine" && name === "processHistoryRetry",
    ),
  );
  expect(retries).toHaveLength(1);

  await page.evaluate(() => {
    // Here the call itself succeeds and the retry in it fails, unlike the refusal above. Both have
    // to end in an alert.
    const value = { status: "error", explanation: "No voice detected." };
    script.answers.invokeEngine = { ok: true, value };
  });
  await page.getByRole("button", { name: "Retry from audio" }).click();
  await page.getByRole("alert").filter({ hasText: "No voice detected." }).waitFor();

  await page.getByRole("button", { name: "More actions" }).last().click();
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("button", { name: "Delete entry" }).click();
  // The failed deletion adds its alert and leaves the one about the retry standing.
  await expect.poll(() => page.locator("#view-history").getByRole("alert").count()).toBe(2);
  expect(await text.isVisible()).toBe(true);
  await page.close();
});

it("takes a recording to the cloud for whoever chose Local only by a press that says so", async () => {
  const page = await openHistory({ requests: 1 });
  // Sends a changed configuration to the open page, which has to rename its buttons without being
  // loaded again.
  const chooseRoute = (mode: "local" | "cloud") =>
    page.evaluate((config) => script.send("onConfigStateChanged", config), {
      ...DEFAULT_CONFIG,
      routing: { ...DEFAULT_CONFIG.routing, transcription: { mode } },
    });
  await page.evaluate(() => {
    script.answers.invokeEngine = { ok: true, value: { status: "success", historyPayload: {} } };
    script.answers.updateHistoryEntry = { success: true, updated: 1 };
  });
  await page.getByRole("button", { name: "Retry from audio" }).click();
  await shown(page, "Retry completed successfully.").waitFor();
  await chooseRoute("local");
  await page.getByRole("button", { name: "Retry in the cloud" }).click();
  // Whether each retry was allowed to send the recording away, in the order of the presses. The
  // third part of a call is its list of arguments, and the first of them has the permission.
  const findConsents = () =>
    page.evaluate(() =>
      script.calls
        .filter(([, name]) => name === "processHistoryRetry")
        .map(([, , args]) => (args as [{ mayLeaveComputer: boolean }])[0].mayLeaveComputer),
    );
  // "Retry from audio" gives no such permission, even under the default route. Only the button
  // that names the cloud does.
  await expect.poll(findConsents).toEqual([false, true]);

  await page.getByRole("tab", { name: "Dictation" }).click();
  await page.getByRole("button", { name: "More actions" }).click();
  await page.getByRole("menuitem", { name: "Retry in the cloud" }).waitFor();
  // The menu is open while the route changes, and its item has to follow.
  await chooseRoute("cloud");
  await page.getByRole("menuitem", { name: "Retry from audio" }).waitFor();
  await page.close();
});

it("shows when a meeting ended, and at once who spoke in it", async () => {
  // With a fixed time zone, the end at 10:00 UTC is shown as 10:00 AM on every machine.
  const page = await openHistory({ meetings: 1, context: { timezoneId: "UTC" } });
  await page.getByRole("tab", { name: "Meetings", exact: true }).last().click();
  await shown(page, "Completed").waitFor();
  await shown(page, "January 5, 2026 at 10:00 AM").waitFor();
  await shown(page, "Speaker 1: Ada").waitFor();
  await page.evaluate(() => {
    const [meeting] = stored.meetings;
    const speakerNamesJson = '{"Speaker 1":"Robin"}';
    // Only the answer for the single entry changes, so the new name can show only if the page
    // fetches the open meeting again after the event.
    script.answers.getMeetingEntry = { item: { ...meeting, speakerNamesJson } };
    script.send("onHistoryChanged", "meetings");
  });
  await shown(page, "Speaker 1: Robin").waitFor();
  await page.close();
});

it("scrolls an entry by keys once somebody has clicked into it", async () => {
  // Low enough that a meeting doesn't fit and there is something to scroll.
  const viewport = { width: 960, height: 400 };
  const page = await openHistory({ meetings: 1, context: { viewport } });
  await page.getByRole("tab", { name: "Meetings", exact: true }).last().click();
  // A click on plain text, not on a button: it alone has to make the keys work on the entry.
  await shown(page, "Completed").click();
  await page.keyboard.press("End");
  // Above 0 means that the heading is still on the screen; below, it has moved out at the top.
  await expect
    .poll(() => heading(page).evaluate((it) => it.getBoundingClientRect().top))
    .toBeLessThan(0);
  await page.close();
});

it("deletes the draft of a meeting that was never saved, but of none that still runs", async () => {
  // The two utterances are what the page counts as "2 transcript segments"; their content doesn't
  // matter here.
  const draft = { requestId: "lost", startedAt: "2026-01-05T10:00:00.000Z", utterances: [1, 2] };
  const page = await openHistory({
    meetings: 1,
    answers: { activityOperation: { kind: "meetings", items: [], total: 1, draft } },
  });
  await page.getByRole("tab", { name: "Meetings", exact: true }).last().click();
  await page.getByText("· 2 transcript segments").waitFor();
  await page.getByRole("button", { name: "Delete recovery draft" }).press("Enter");
  const confirm = page.getByRole("button", { name: "Delete draft" });
  // Tells the page that a meeting runs or has ended, while the question about the draft is open.
  // The button that confirms has to be disabled in between.
  const setMeeting = (isMeetingActive: boolean) =>
    page.evaluate((meeting) => script.send("onEngineStateChanged", { meeting }), {
      ...IDLE_STATUS,
      isMeetingActive,
    });
  await setMeeting(true);
  await expect.poll(() => confirm.isDisabled()).toBe(true);
  await setMeeting(false);
  await page.evaluate(() => {
    // The first try fails, and the dialog has to stay open with the reason, so that the same
    // button can be pressed again.
    script.answers.discardMeetingDraft = { success: false, error: "The disk is full." };
  });
  await confirm.press("Enter");
  const dialog = page.getByRole("alertdialog");
  await dialog.getByText("The disk is full.").waitFor();
  await page.evaluate(() => {
    script.answers.discardMeetingDraft = { success: true, discarded: 1 };
    // Changed together with the answer to the deletion: when the page asks again, the draft has to
    // be gone there too.
    script.answers.activityOperation = { kind: "meetings", items: [], total: 1, draft: null };
  });
  await confirm.press("Enter");
  await page.getByText("Meeting recovery draft").waitFor({ state: "detached" });
  await dialog.waitFor({ state: "hidden" });
  // The button that opened the dialog went away with the draft, so the focus needs another place.
  expect(await hasFocus(page)).toBe(true);
  expect(await heading(page).last().textContent()).toBe("Meeting #1");
  await page.close();
});

/**
 * A failed list comes as an ordinary answer with an `error`, and the page puts it into words of
 * its own.
 */
const FAILURE = { items: [], total: 0, error: "database is locked" };

// The widths lie on either side of 768 pixels. Below that, the list of requests has to be opened
// with a button first.
it.each([
  ["light", 960],
  ["dark", 760],
] as const)("can be read and used by everybody: %s, %i px wide", async (colorScheme, width) => {
  const context = {
    colorScheme,
    viewport: { width, height: 700 },
    reducedMotion: "reduce",
  } as const;
  const page = await openHistory({ requests: 30, meetings: 30, context });
  // The search sees just what the page shows at the moment, so it is repeated in each state: list,
  // entry, dialog and failure.
  const expectNoFaults = async () => expect(await findAccessibilityFaults(page)).toEqual([]);
  await heading(page).waitFor();
  await page.getByRole("button", { name: "Show audio (2 KB)" }).click();
  await page.locator("audio").waitFor();
  await expectNoFaults();
  if (width < 768) {
    await page.getByRole("button", { name: "Requests" }).click();
    await expectNoFaults();
    // Of 30 requests, the first page ends with #11. Scrolled down to there, turning the page has
    // to bring the top of the next one, #10, into sight and not leave it above the edge.
    await rowOf(page, 11).scrollIntoViewIfNeeded();
    await page.getByRole("button", { name: "Next page" }).click();
    const topOfFirst = async () => (await rowOf(page, 10).boundingBox())?.y;
    await expect.poll(topOfFirst).toBeGreaterThan(0);
    await rowOf(page, 9).click();
    await expect.poll(() => heading(page).textContent()).toBe("Request #9");
    await expectNoFaults();
  }
  await page.getByRole("tab", { name: "Meetings", exact: true }).last().click();
  await page.getByText("Echo Diagnostics").click();
  await page.getByText("overlap: 3").waitFor();
  await expectNoFaults();
  await page.getByRole("button", { name: "Clear meeting history" }).click();
  await expectNoFaults();
  // Closes the question without clearing anything, so the refresh button can be reached again.
  await page.keyboard.press("Escape");
  await page.evaluate((answer) => {
    script.answers.listMeetings = answer;
  }, FAILURE);
  await page.getByRole("button", { name: "Refresh meeting history" }).click();
  await page.getByText("Another program is using the history's file.").waitFor();
  await expectNoFaults();
  await page.close();
});
