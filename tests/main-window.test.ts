import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { IDLE_DICTATION } from "../renderer/main/state/dictation-snapshot-store.ts";
import { ALL_READY } from "../renderer/main/state/voice-capability.fixture.ts";
import {
  ENTITLEMENT_KEYS,
  type Entitlements,
  signedOutAuthState,
} from "../src/shared/cloud/account.ts";
import { DEFAULT_CONFIG } from "../src/shared/settings/config-defaults.ts";
import { findAccessibilityFaults } from "./accessibility.ts";
import { createMainPageStage } from "./scripted-main-page.ts";

const REQUEST = {
  id: 7,
  requestId: "seven",
  mode: "dictation",
  status: "success",
  startedAt: "2026-01-05T10:00:00.000Z",
  finalText: "Please send me the figures.",
  originalText: "uh please send me the figures",
  errorMessage: null,
  hasAudio: true,
};

const ANSWERS = {
  getAuthState: {
    ...signedOutAuthState(),
    isAuthenticated: true,
    displayName: "Ada Example",
    entitlements: Object.fromEntries(ENTITLEMENT_KEYS.map((key) => [key, true])) as Entitlements,
  },
  getConfig: DEFAULT_CONFIG,
  getRuntimePolicy: {},
  getEngineState: { dictation: IDLE_DICTATION },
  getOverlayTranscriptionImproveEnabled: true,
  getOverlayTranscriptionImproveCapability: { available: true, engine: "cloud", reason: "" },
  listHistory: { items: [REQUEST], total: 1 },
  invokeEngine: { ok: true, value: null },
};

let stage: Awaited<ReturnType<typeof createMainPageStage>>;
beforeAll(async () => {
  stage = await createMainPageStage();
});
afterAll(() => stage?.close());

const focusedId = (page: Page) => page.evaluate(() => document.activeElement?.id);
const focusedLabel = (page: Page) =>
  page.evaluate(() => document.activeElement?.getAttribute("aria-labelledby"));

it("is walked through by keyboard, and asks before unsaved settings are lost", async () => {
  const page = await stage.open({ answers: ANSWERS });
  const selected = page.getByRole("tab", { selected: true });
  await page.getByRole("tab", { name: "Dictation" }).focus();
  await page.keyboard.press("End");
  expect([await selected.textContent(), await focusedId(page)]).toEqual([
    "Settings",
    "tab-settings",
  ]);
  await page.keyboard.press("ArrowRight");
  expect(await focusedId(page)).toBe("tab-dictation");
  await page.keyboard.press("ArrowLeft");

  await page.getByRole("button", { name: "Output" }).click();
  await page.locator("#view-settings").getByRole("switch").first().click();
  const leave = async () => {
    await page.getByRole("tab", { name: "Settings" }).focus();
    await page.keyboard.press("Home");
    await page.getByRole("alertdialog", { name: "Discard unsaved changes?" }).waitFor();
  };
  await leave();
  await page.getByRole("button", { name: "Stay here" }).press("Enter");
  await expect.poll(() => focusedId(page)).toBe("tab-settings");

  await leave();
  await page.getByRole("button", { name: "Discard and leave" }).press("Enter");
  await expect.poll(() => focusedId(page)).toBe("tab-dictation");
  await page.getByRole("tab", { name: "Settings" }).click();
  await page.getByRole("tab", { name: "Dictation" }).click();
  await page.getByRole("button", { name: "Start transcription" }).waitFor();
  await page.close();
});

it("opens the settings page that a toast leads to, though it was pressed while the page loads", async () => {
  const { getAuthState, ...answers } = ANSWERS;
  const page = await stage.open({ answers });
  await page.waitForFunction(() => script.waiting.getAuthState);
  await page.evaluate((authState) => {
    const destination = { kind: "settings", section: "hotkeys" };
    script.send("onOverlayAction", { type: "toast_click", destination });
    for (const answer of script.waiting.getAuthState ?? []) answer(authState);
  }, getAuthState);
  await page.getByRole("heading", { name: "Hotkeys" }).waitFor();
  await page.close();
});

it("leaves the walkthrough for the settings that a toast leads to, and offers to go on with it", async () => {
  const page = await stage.open({ answers: ANSWERS, storage: {} });
  await page.getByText("Hey, Ada.").waitFor();
  await page.evaluate(() => {
    const destination = { kind: "settings", section: "transcription" };
    script.send("onOverlayAction", { type: "toast_click", destination });
  });
  await page.getByRole("heading", { name: "Dictation Mode", exact: true }).waitFor();
  expect(await focusedId(page)).toBe("tab-settings");
  await page.getByRole("tab", { name: "Dictation" }).click();
  await page.getByRole("button", { name: "Continue onboarding" }).click();
  await page.getByText("Hey, Ada.").waitFor();
  await page.close();
});

it("gives the keys to what can be done when a practice can't begin, and leaves them there", async () => {
  const answers = { ...ANSWERS, getVoiceCapability: null };
  const page = await stage.open({ answers, storage: {} });
  await page.getByRole("button", { name: "Let's begin" }).press("Enter");
  const retry = page.locator("button:focus", { hasText: "Retry" });
  await retry.waitFor();
  await page.evaluate(() => delete script.answers.getVoiceCapability);
  await retry.press("Enter");
  await page.locator("button:focus", { hasText: "Checking…" }).waitFor();
  await page.close();
});

it("says why a press would not be heard, where to mend it, and that it is ready only then", async () => {
  const routes = { ...ALL_READY.routes, transcription: "local" };
  const models = { ...ALL_READY.models, transcription: "missing", meeting: "missing" };
  const getVoiceCapability = { ...ALL_READY, routes, models };
  const page = await stage.open({ answers: { ...ANSWERS, getVoiceCapability } });
  await page.getByText("The dictation model isn't on this computer yet.").waitFor();
  await page.getByRole("button", { name: "Open settings" }).click();
  await page.getByRole("heading", { name: "Dictation Mode", exact: true }).waitFor();
  await page.getByRole("tab", { name: "Dictation" }).click();
  expect(await page.getByText("Ready").count()).toBe(0);
  await page.evaluate((payload) => script.send("onVoiceCapabilityState", payload), ALL_READY);
  await page.getByText("Ready, Ada").waitFor();
  // What failed before still asks for the models.
  const commands = await page.evaluate(() =>
    script.calls.filter(([call]) => call === "invokeEngine").map(([, name]) => name),
  );
  expect(commands.slice(-2)).toEqual(["setDictationError", "forgetFailedMeeting"]);
  await page.close();
});

it("leaves the keys with the field that is clicked after a notice", async () => {
  const openPrivacyLink = { success: false, error: "Could not open your browser." };
  const page = await stage.open({ answers: { ...ANSWERS, openPrivacyLink } });
  await page.getByRole("tab", { name: "Settings" }).click();
  await page.getByRole("button", { name: "Privacy & Data" }).click();
  await page.getByRole("button", { name: "Privacy policy" }).click();
  await page.getByRole("button", { name: "Profile" }).click();
  await page.getByText(openPrivacyLink.error).click();
  const field = page.getByRole("textbox", { name: "About you" });
  await field.click();
  await page.keyboard.type("A nurse");
  expect(await field.inputValue()).toBe("A nurse");
  await page.close();
});

it("says what an update needs, and installs it only once it is there", async () => {
  const update = { updateRequired: true, phase: "downloading", progressPercent: 42.5 };
  const page = await stage.open({ answers: { ...ANSWERS, getAppUpdateState: update } });
  const banner = page.getByRole("alert").filter({ hasText: "Update Tovrin to continue" });
  await banner.getByText("Offline features remain available. Downloading 42.5%.").waitFor();
  expect(await banner.getByRole("button", { name: "Updating…" }).isDisabled()).toBe(true);

  const send = (state: object) =>
    page.evaluate((payload) => script.send("onAppUpdateStateChanged", payload), state);
  await send({ ...update, phase: "downloaded" });
  const restart = banner.getByRole("button", { name: "Restart and update" });
  const record = (isRecording: boolean) =>
    page.evaluate((recording) => script.send("onEngineStateChanged", { recording }), {
      isRecording,
      isProcessing: false,
      currentMode: "dictation",
    });
  await record(true);
  await expect.poll(() => restart.isDisabled()).toBe(true);
  await record(false);
  await restart.click();
  const asked = await page.evaluate(() => script.calls.map(([member]) => member));
  expect(asked).toContain("installAppUpdate");
  expect(asked).not.toContain("checkForAppUpdate");
  await send({ ...update, updateRequired: false });
  await banner.waitFor({ state: "hidden" });
  await page.close();
});

it("shows the first four lines of any text, and the rest on request", async () => {
  const finalText = ["Bring:", "a pen", "some paper", "the keys", "a lamp", "a coat"].join("\n");
  const japanese = { ...REQUEST, id: 6, finalText: "会議は朝十時に始まります。".repeat(200) };
  const listHistory = { items: [{ ...REQUEST, finalText }, japanese], total: 2 };
  const page = await stage.open({ answers: { ...ANSWERS, listHistory } });
  const text = page.getByRole("listitem").locator("p").first();
  await page.getByRole("button", { name: "View more" }).nth(1).waitFor();
  const lengthOfJapanese = (await page.getByRole("listitem").last().innerText()).length;
  expect(lengthOfJapanese).toBeLessThan(japanese.finalText.length / 2);
  expect(await text.innerText()).toBe("Bring:\na pen\nsome paper\nthe keys... View more");
  await page.getByRole("button", { name: "View more" }).first().click();
  expect(await text.innerText()).toBe(`${finalText}View less`);
  await page.close();
});

it("shows what was said once the rewrite is undone, and has it ready to copy", async () => {
  const answers = { ...ANSWERS, writeClipboard: { success: true } };
  const page = await stage.open({ answers });
  const card = page.getByRole("listitem");
  await card.getByText(REQUEST.finalText).waitFor();
  await page.getByRole("button", { name: "More actions" }).click();
  await page.getByRole("menuitem", { name: "Undo AI rewrite" }).click();
  const commands = await page.evaluate(() => script.calls.map(([, ...command]) => command));
  expect(commands).toContainEqual(["setLastTranscription", [REQUEST.originalText, "seven"]]);
  await card.getByText(REQUEST.originalText).waitFor();
  await card.getByRole("button", { name: "Copy request output" }).click();
  const calls = await page.evaluate(() => script.calls);
  expect(calls).toContainEqual(["writeClipboard", REQUEST.originalText]);
  await page.getByRole("button", { name: "More actions" }).click();
  await page.getByRole("menuitem", { name: "Redo AI rewrite" }).waitFor();
  await page.close();
});

it("shows what became of each request, whatever the engine wrote last", async () => {
  const warningMessage = "Offline AI cleanup failed; used local formatting cleanup instead.";
  const spoken = REQUEST.originalText;
  const unrewritten = { ...REQUEST, finalText: spoken, status: "warning", warningMessage };
  const older = { ...REQUEST, id: 6, requestId: "six", finalText: "Send me the figures, please." };
  const dictation = {
    ...IDLE_DICTATION,
    lastText: spoken,
    lastRequestId: "seven",
    errorMessage: `Dictation failed, using transcription. ${warningMessage}`,
  };
  const page = await stage.open({
    answers: {
      ...ANSWERS,
      getEngineState: { dictation },
      listHistory: { items: [unrewritten, older], total: 2 },
      getHistoryEntry: { item: unrewritten },
      updateHistoryEntry: { success: true, updated: 1 },
    },
  });
  const [newest, other] = [page.getByRole("listitem").first(), page.getByRole("listitem").last()];
  await newest.getByText("Without AI rewrite").waitFor();
  await other.getByText(older.finalText).waitFor();
  // Longer than a failure takes to show when no request tells it.
  await page.waitForTimeout(500);
  expect(await page.getByRole("alert").count()).toBe(0);

  await page.evaluate((item) => {
    Object.assign(script.answers, {
      invokeEngine: { ok: true, value: { status: "success", historyPayload: item } },
      listHistory: { items: [item], total: 1 },
    });
  }, REQUEST);
  await newest.getByRole("button", { name: "More actions" }).click();
  await page.getByRole("menuitem", { name: "Retry from audio" }).click();
  await newest.getByText(REQUEST.finalText).waitFor();
  expect(await page.getByRole("alert").count()).toBe(0);
  await page.close();
});

it("takes each press once, however fast they come: on menus and questions that still fade out", async () => {
  const page = await stage.open({
    answers: { ...ANSWERS, deleteHistoryEntry: { success: true, deleted: 1 } },
  });
  // Long enough for the second press of anybody, on any machine.
  await page.addStyleTag({
    content: "[role=menu], [role=alertdialog] { animation-duration: 3s !important; }",
  });
  const countCalls = (name: string) =>
    page.evaluate((name) => script.calls.flat().filter((word) => word === name).length, name);
  const trigger = page.getByRole("button", { name: "More actions" });
  const openMenu = page.locator("[role=menu][data-state=open]");
  const pressAt = async (target: Locator, clickCount = 1) => {
    const { x, y, width, height } = (await target.boundingBox()) ?? expect.fail("It isn't seen.");
    await page.mouse.click(x + width / 2, y + height / 2, { clickCount });
  };
  for (const isOpen of [true, false, true]) {
    await pressAt(trigger);
    expect(await openMenu.count()).toBe(isOpen ? 1 : 0);
  }
  await pressAt(page.getByRole("menuitem", { name: "Undo AI rewrite" }), 2);
  expect(await countCalls("setLastTranscription")).toBe(1);

  await pressAt(trigger);
  await pressAt(page.getByRole("menuitem", { name: "Delete" }));
  await pressAt(page.getByRole("button", { name: "Delete entry" }), 2);
  expect(await countCalls("deleteHistoryEntry")).toBe(1);
  await page.close();
});

it.each(["Dictation", "History"])(
  "keeps the keys in the list when a retry has worked: %s",
  async (tab) => {
    const failed = { ...REQUEST, status: "error", finalText: null, errorMessage: "fetch failed" };
    const page = await stage.open({
      answers: {
        ...ANSWERS,
        listHistory: { items: [failed], total: 1 },
        getHistoryEntry: { item: failed },
        updateHistoryEntry: { success: true, updated: 1 },
      },
    });
    await page.getByRole("tab", { name: tab }).click();
    const retry = page.getByRole("button", { name: "Retry from audio" }).first();
    await retry.waitFor();
    await page.evaluate((item) => {
      Object.assign(script.answers, {
        invokeEngine: { ok: true, value: { status: "success", historyPayload: item } },
        listHistory: { items: [item], total: 1 },
        getHistoryEntry: { item },
      });
    }, REQUEST);
    await retry.press("Enter");
    await page.getByText(REQUEST.finalText).filter({ visible: true }).first().waitFor();
    const hasFocus = () => page.evaluate(() => document.activeElement !== document.body);
    expect(await hasFocus()).toBe(true);
    await page.close();
  },
);

it("tells a failure once: in the list, and not again when its request is gone", async () => {
  const errorMessage = "fetch failed";
  const dictation = { ...IDLE_DICTATION, errorMessage };
  const failed = { ...REQUEST, status: "error", finalText: null, errorMessage };
  const page = await stage.open({
    answers: {
      ...ANSWERS,
      getEngineState: { dictation },
      listHistory: { items: [failed], total: 1 },
      deleteHistoryEntry: { success: true, deleted: 1 },
    },
  });
  await page.getByRole("listitem").getByText("You're offline").waitFor();
  await page.evaluate(() => {
    script.answers.listHistory = { items: [], total: 0 };
  });
  await page.getByRole("button", { name: "More actions" }).click();
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("button", { name: "Delete entry" }).click();
  await page.getByText("Dictate into any app").waitFor();
  await page.getByRole("alertdialog").waitFor({ state: "detached" });
  expect(await page.getByRole("alert").count()).toBe(0);

  const another = { dictation: { ...dictation, errorMessage: "The disk is full." } };
  await page.evaluate((patch) => script.send("onEngineStateChanged", patch), another);
  await page.getByRole("alert").getByText("The disk is full.").waitFor();
  await page.close();
});

it("says why the recent requests can't be read, and reads them when asked again", async () => {
  const locked = { items: [], total: 0, error: "database is locked" };
  const accountStatsGet = { success: false, error: locked.error };
  const page = await stage.open({ answers: { ...ANSWERS, listHistory: locked, accountStatsGet } });
  await page.getByRole("alert").getByText("Another program is using the history's file.").waitFor();
  await page.evaluate(
    ([listHistory, stats]) => {
      Object.assign(script.answers, { listHistory, accountStatsGet: { success: true, stats } });
    },
    [ANSWERS.listHistory, { currentStreakDays: 12 }],
  );
  await page.getByRole("button", { name: "Retry" }).press("Enter");
  await page.getByText("12d").waitFor();
  await page.getByText(REQUEST.finalText).waitFor();
  await expect.poll(() => focusedLabel(page)).toBe("recent-requests");
  await page.close();
});

it("keeps the keys where something is tried again", async () => {
  const accountStatsGet = { success: false, error: "The figures are away." };
  const getRuntimePolicy = { auth: { tovauth: { webBaseUrl: "http://web.test" } } };
  const page = await stage.open({ answers: { ...ANSWERS, accountStatsGet, getRuntimePolicy } });
  await page.getByRole("button", { name: "Retry" }).waitFor();
  await page.evaluate(() => void delete script.answers.accountStatsGet);
  await page.getByRole("button", { name: "Retry" }).press("Enter");
  await page.getByRole("button", { name: "Retry" }).waitFor({ state: "detached" });
  expect(await focusedId(page)).toBe("tab-dictation");

  await page.getByRole("button", { name: "How it works" }).click();
  await page.getByRole("heading", { name: "How Tovrin works" }).waitFor();
  // Unless the film has failed by itself.
  await page.evaluate(() => {
    document.querySelector("video source")?.dispatchEvent(new Event("error"));
  });
  await page.getByRole("button", { name: "Try again" }).press("Enter");
  expect(await focusedId(page)).toBe("tab-dictation");
  await page.close();
});

it("knows what day it is, though it has stood open since yesterday", async () => {
  const startedAt = new Date(2026, 0, 5, 17).toISOString();
  const page = await stage.open({
    answers: { ...ANSWERS, listHistory: { items: [{ ...REQUEST, startedAt }], total: 1 } },
    date: new Date(2026, 0, 5, 18),
  });
  await page.getByText("Today, 5:00 PM").waitFor();
  await page.clock.setFixedTime(new Date(2026, 0, 6, 9));
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await page.getByText("Yesterday, 5:00 PM").waitFor();
  const counted = await page.evaluate(() =>
    script.calls.filter(([member]) => member === "accountStatsGet"),
  );
  expect(counted).toHaveLength(2);
  await page.close();
});

it("offers AI rewrite as the settings allow, and takes a refused change back", async () => {
  const page = await stage.open({ answers: ANSWERS });
  const rewrite = page.getByRole("switch", { name: "Toggle AI rewrite" });
  await page.getByRole("switch", { name: "Toggle AI rewrite", checked: true }).waitFor();
  await page.evaluate(() => {
    script.answers.invokeEngine = { ok: true, value: false };
  });
  await rewrite.click();
  await page.getByRole("switch", { name: "Toggle AI rewrite", checked: true }).waitFor();

  const reason = "Download Tovrin Cleanup in Settings to enable AI rewrite.";
  const save = (isAvailable: boolean) =>
    page.evaluate(
      ([config, capability]) => {
        script.answers.getOverlayTranscriptionImproveCapability = capability;
        script.send("onConfigStateChanged", config);
      },
      [DEFAULT_CONFIG, { available: isAvailable, reason: isAvailable ? "" : reason }] as const,
    );
  await save(false);
  await page.getByTitle(reason).waitFor();
  expect([await rewrite.isDisabled(), await rewrite.isChecked()]).toEqual([true, false]);
  await save(true);
  await page.getByTitle(reason).waitFor({ state: "detached" });
  expect([await rewrite.isDisabled(), await rewrite.isChecked()]).toEqual([false, true]);
  await page.close();
});

it("asks once before a request is deleted, and leaves the focus in the list", async () => {
  const page = await stage.open({
    answers: { ...ANSWERS, deleteHistoryEntry: { success: true, deleted: 1 } },
  });
  await page.getByRole("button", { name: "More actions" }).press("Enter");
  await page.getByRole("menuitem", { name: "Delete" }).press("Enter");
  await page.getByText("This will permanently remove request #7 from local history.").waitFor();
  await page.keyboard.press("Escape");
  const focusedName = () => page.evaluate(() => document.activeElement?.ariaLabel);
  await expect.poll(focusedName).toBe("More actions");

  await page.keyboard.press("Enter");
  await page.getByRole("menuitem", { name: "Delete" }).press("Enter");
  await page.evaluate(() => {
    script.answers.listHistory = { items: [], total: 0 };
  });
  await page.getByRole("button", { name: "Delete entry" }).press("Enter");
  await page.getByText("No recent requests yet").waitFor();
  await expect.poll(() => focusedLabel(page)).toBe("recent-requests");
  await page.close();
});

it.each(["light", "dark"] as const)(
  "can be read and used by everybody: %s",
  async (colorScheme) => {
    // What is half faded in has no contrast yet.
    const context = { colorScheme, reducedMotion: "reduce" } as const;
    const page = await stage.open({ answers: ANSWERS, context });
    await page.getByText("Please send me the figures.").first().waitFor();
    expect(await findAccessibilityFaults(page)).toEqual([]);
    const listening = "recording-dictation";
    await page.evaluate((patch) => script.send("onEngineStateChanged", patch), {
      dictation: {
        ...IDLE_DICTATION,
        statusState: listening,
        micDataState: listening,
        errorMessage: "fetch failed",
      },
    });
    await page.getByRole("alert").waitFor();
    expect(await findAccessibilityFaults(page)).toEqual([]);
    await page.close();
  },
);
