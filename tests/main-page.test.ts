import { afterAll, beforeAll, expect, it } from "vitest";
import { IDLE_DICTATION } from "../renderer/main/state/dictation-snapshot-store.ts";
import { IDLE_STATUS } from "../renderer/main/state/meeting-ui-store.ts";
import { ALL_READY } from "../renderer/main/state/voice-capability.fixture.ts";
import { signedOutAuthState } from "../src/shared/cloud/account.ts";
import { DEFAULT_CONFIG } from "../src/shared/settings/config-defaults.ts";
import { answerRequest, createMainPageStage } from "./scripted-main-page.ts";

const SIGNED_IN = { ...signedOutAuthState(), isAuthenticated: true, displayName: "Ada" };

const ANSWERS = {
  getAuthState: SIGNED_IN,
  getConfig: { ...DEFAULT_CONFIG, app: { ...DEFAULT_CONFIG.app, appearance: { theme: "dark" } } },
  getRuntimePolicy: {},
  getVoiceCapability: ALL_READY,
  getEngineState: {},
  listHistory: { items: [], total: 0 },
  invokeEngine: { ok: true, value: null },
};

let stage: Awaited<ReturnType<typeof createMainPageStage>>;
beforeAll(async () => {
  stage = await createMainPageStage();
});
afterAll(() => stage?.close());

it("shows the moving placeholder until its code is there, and reports each stage once", async () => {
  const { promise: codeArrives, resolve: deliverCode } = Promise.withResolvers<void>();
  const page = await stage.open({ answers: ANSWERS, platform: "win32", codeArrives });
  const problems: string[] = [];
  page.on("console", (message) => problems.push(message.text()));
  page.on("pageerror", (error) => problems.push(error.message));

  await page.locator("html[data-platform=win32][data-theme=dark]").waitFor();
  const bar = page.locator("[data-startup-logo-bar='1']");
  const firstShape = await bar.getAttribute("d");
  await expect.poll(() => bar.getAttribute("d")).not.toBe(firstShape);

  deliverCode();
  await page.getByRole("button", { name: "Start transcription" }).waitFor();
  const stages = () =>
    page.evaluate(() =>
      script.calls.filter(([name]) => name === "notifyStartupMilestone").map(([, stage]) => stage),
    );
  await expect
    .poll(async () => (await stages()).toSorted())
    .toEqual([
      "html-dom-content-loaded",
      "html-first-paint",
      "main-ui-interactive",
      "renderer-crash-reporting-started",
      "renderer-entry-evaluated",
      "renderer-root-rendered",
    ]);
  expect(problems).toEqual([]);
  await page.close();
});

it("tells why a sign-in failed or has ended, and ignores an older attempt once a newer one runs", async () => {
  const page = await stage.open({ answers: { ...ANSWERS, getAuthState: signedOutAuthState() } });
  const signIn = page.getByRole("button", { name: "Sign in" });
  const answer = (attempt: number, result: object) =>
    answerRequest(page, "authSignIn", attempt, result);

  await signIn.click();
  await answer(0, { success: false, error: "fetch failed" });
  await page.getByRole("status").filter({ hasText: "You're offline" }).waitFor();

  // The user closes the browser's page, starts again, and the first attempt times out meanwhile.
  await signIn.click();
  await signIn.click();
  await answer(1, { success: false, error: "Authentication timed out." });
  await page.getByRole("status").filter({ hasText: "Signing in..." }).waitFor();
  await answer(2, { success: true, authState: SIGNED_IN, config: DEFAULT_CONFIG });
  await page.getByText("Ready, Ada").waitFor();

  const lostSignIn = { ...signedOutAuthState(), lastRefreshError: "Not signed in." };
  await page.evaluate((state) => script.send("onAuthStateChanged", state), lostSignIn);
  await page.getByRole("status").filter({ hasText: "Your sign-in has ended." }).waitFor();
  await page.close();
});

it("follows a dictation from the button to the list, and survives the engine", async () => {
  const page = await stage.open({ answers: ANSWERS });
  const send = (patch: object) =>
    page.evaluate((payload) => script.send("onEngineStateChanged", payload), patch);

  await page.getByText("Dictate into any app").waitFor();
  await page.getByRole("button", { name: "Start transcription" }).press("Enter");
  const readLastCommand = () =>
    page.evaluate(() => script.calls.findLast(([member]) => member === "invokeEngine")?.slice(1));
  expect(await readLastCommand()).toMatchObject(["toggleRecording", ["transcription", {}]]);

  const recording = "recording-transcription";
  await send({
    dictation: {
      ...IDLE_DICTATION,
      statusState: recording,
      micDataState: recording,
      micAriaLabel: "Stop recording",
    },
  });
  await page.getByRole("status").filter({ hasText: "Listening" }).waitFor();
  // Sooner, it would count as the second press of a double click.
  await page.waitForTimeout(800);
  // Whatever is recorded: to name a task would give a question for Copilot another one.
  await page.getByRole("button", { name: "Stop recording" }).press("Enter");
  expect(await readLastCommand()).toMatchObject(["toggleRecording", [null, {}]]);

  // The entry is saved a moment after the engine is idle again.
  const item = { mode: "transcription", startedAt: "2026-01-05T10:00:00.000Z", errorMessage: null };
  const items = [
    { ...item, id: 2, requestId: "second", finalText: "Second text" },
    { ...item, id: 1, requestId: "first", finalText: "First text" },
  ];
  await page.evaluate(
    (answer) => {
      script.answers.listHistory = answer;
    },
    { items, total: 2 },
  );
  await send({ dictation: { ...IDLE_DICTATION, statusState: "processing", micDisabled: true } });
  const button = page.getByRole("button", { name: "Start transcription" });
  expect(await button.isDisabled()).toBe(true);
  await send({ dictation: IDLE_DICTATION });
  expect(await button.evaluate((element) => element === document.activeElement)).toBe(true);
  await send({
    dictation: { ...IDLE_DICTATION, lastText: "Second text", lastRequestId: "second" },
  });
  await page.evaluate(() => script.send("onHistoryChanged", "requests"));
  await page.getByRole("status").filter({ hasText: "Done" }).waitFor();
  await page.getByRole("listitem").filter({ hasText: "LatestSecond text" }).waitFor();

  await send({ reset: true });
  await page.evaluate(() => {
    script.answers.invokeEngine = { ok: false, error: "The voice engine is starting." };
  });
  await page.waitForTimeout(800);
  await page.getByRole("button", { name: "Start transcription" }).click();
  await page.getByRole("alert").waitFor();
  await page.close();
});

it("keeps a failure in its tab, shows that again, and never reports what stood there", async () => {
  const entitlements = { ...SIGNED_IN.entitlements, meetingAccess: true };
  const getAuthState = { ...SIGNED_IN, entitlements };
  const page = await stage.open({ answers: { ...ANSWERS, getAuthState } });
  const reports: string[] = [];
  page.on("console", (message) => reports.push(message.text()));
  const showStatus = (statusText: unknown) =>
    page.evaluate((meeting) => script.send("onEngineStateChanged", { meeting }), {
      ...IDLE_STATUS,
      statusText,
    });
  const showAgain = page.getByRole("button", { name: "Show it again" });
  await page.getByRole("tab", { name: "Meetings" }).click();
  await page.getByRole("button", { name: "Start Meeting" }).focus();
  // What can't be drawn is quoted in the failure's message.
  await showStatus({ ourSecretPlan: 1 });
  await expect.poll(() => showAgain.evaluate((it) => it === document.activeElement)).toBe(true);
  await page.getByRole("tab", { name: "Dictation" }).click();
  await page.getByRole("button", { name: "Start transcription" }).waitFor();
  expect(await showAgain.isVisible()).toBe(false);

  await page.getByRole("tab", { name: "Meetings" }).click();
  await showAgain.press("Enter");
  // It failed again at once.
  await expect.poll(() => showAgain.evaluate((it) => it === document.activeElement)).toBe(true);
  await showStatus("Ready");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Start Meeting" }).waitFor();
  expect(await page.evaluate(() => document.activeElement?.id)).toBe("tab-meeting");
  expect(reports).toEqual([
    expect.stringMatching(/^\[page-crash\].*"view"/),
    expect.stringMatching(/^\[page-crash\].*"view"/),
  ]);
  expect(reports.join()).not.toContain("ourSecretPlan");
  await page.close();
});

it("says what helps when an update has replaced the files of the Tovrin that runs", async () => {
  const page = await stage.open({ answers: ANSWERS });
  await page.route("**/history-view*", (route) => route.abort());
  await page.getByRole("tab", { name: "History" }).click();
  const advice = page.getByRole("alert").filter({ hasText: "restart Tovrin" });
  await advice.waitFor();
  await page.getByRole("tab", { name: "Dictation" }).click();
  await advice.waitFor({ state: "hidden" });
  await page.close();
});
