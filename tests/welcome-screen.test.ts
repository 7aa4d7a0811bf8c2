/*
 * Opens the signed-out main page with scripted answers and checks how its onboarding slides turn,
 * by themselves, by key and with reduced motion. Each test opens a page of its own on one shared
 * stage and closes it at the end. The page's clock is paused, so a slide's time runs only while
 * `pass` moves it on.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { signedOutAuthState } from "../src/shared/cloud/account.ts";
import { DEFAULT_CONFIG } from "../src/shared/settings/config-defaults.ts";
import { waitFor } from "./harness/start-shell.ts";
import { createMainPageStage, type OpenOptions } from "./scripted-main-page.ts";

const TICK_MS = 100;
/**
 * The clock still runs between its installation at 0 and the pause, and a pause can only jump
 * forward, so its target lies far ahead.
 */
const AN_HOUR_LATER_MS = 3_600_000;
/** Each demonstration's time and two seconds more. */
const SLIDES: [headline: string, shownForMs: number][] = [
  ["Just speak. Tovrin writes.", 7555],
  ["Your AI co-pilot, everywhere.", 14_600],
  ["The right tone, everywhere.", 7200],
  ["Speak any language.", 14_592],
];
const HEADLINES = SLIDES.map(([headline]) => headline);

let stage: Awaited<ReturnType<typeof createMainPageStage>>;
beforeAll(async () => {
  stage = await createMainPageStage();
});
afterAll(() => stage?.close());

async function open(context?: OpenOptions["context"]) {
  const page = await stage.open({
    context: { ...context },
    answers: {
      getAuthState: signedOutAuthState(),
      getConfig: DEFAULT_CONFIG,
      getRuntimePolicy: {},
      getEngineState: {},
      invokeEngine: { ok: true, value: null },
    },
  });
  await page.clock.install({ time: 0 });
  // Else the time that a busy machine takes for each step would pass as well.
  await page.clock.pauseAt(AN_HOUR_LATER_MS);
  // The page loads again so that its scripts run under the paused clock from their first line.
  await page.reload();
  const headline = page.getByRole("region", { name: "Tovrin onboarding" }).getByRole("heading");
  /** In small steps: each picture sets the time for the next one. */
  async function pass(durationMs: number): Promise<void> {
    // Rounds up to whole steps: 6055 ms becomes 61 steps, or 6100 ms.
    for (let ms = 0; ms < durationMs; ms += TICK_MS) await page.clock.runFor(TICK_MS);
  }
  // Waiting alone would change nothing while the clock stands still, so each attempt also moves it
  // by one step.
  await waitFor("the first slide", async () => {
    await pass(TICK_MS);
    return (await headline.count()) > 0;
  });
  return { page, headline: () => headline.innerText(), pass };
}

function setVisible(page: Page, isVisible: boolean): Promise<void> {
  return page.evaluate(
    (state) => {
      // The property must be configurable, or the second call could not define it again. Defining
      // it fires no event, hence the one sent by hand.
      Object.defineProperty(document, "visibilityState", { value: state, configurable: true });
      document.dispatchEvent(new Event("visibilitychange"));
    },
    isVisible ? "visible" : "hidden",
  );
}

it("turns the slides by itself, but not under the pointer or while nobody sees them", async () => {
  const { page, headline, pass } = await open();
  for (const [text, shownForMs] of SLIDES) {
    expect(await headline()).toBe(text);
    // Looks 1.5 s before the slide's end, then goes past it. The first slide gets 6100 + 1700 =
    // 7800 ms, 245 more than it needs. Over the whole round this surplus grows to 853 ms, still
    // less than the 1500 ms margin.
    await pass(shownForMs - 1500);
    expect(await headline()).toBe(text);
    await pass(1700);
  }
  expect(await headline()).toBe(HEADLINES[0]);

  await page.getByRole("region", { name: "Tovrin onboarding" }).hover();
  await pass(10_000);
  expect(await headline()).toBe(HEADLINES[0]);
  await page.getByRole("button", { name: "Create account" }).hover();
  // Short of the first slide's 7555 ms, so no turn is due yet. The hidden 10 s that follow would
  // bring one if they counted.
  await pass(7000);
  expect(await headline()).toBe(HEADLINES[0]);

  await setVisible(page, false);
  await pass(10_000);
  expect(await headline()).toBe(HEADLINES[0]);
  await setVisible(page, true);
  await pass(8000);
  expect(await headline()).toBe(HEADLINES[1]);
  await page.close();
});

it("belongs to the keyboard once that has come to it", async () => {
  const { page, headline, pass } = await open();
  await page.keyboard.press("Tab");
  await pass(9000);
  expect(await headline()).toBe(HEADLINES[0]);
  // Starts from the first slide, so ArrowLeft wraps to the last and ArrowRight wraps back.
  for (const [key, index] of [
    ["ArrowLeft", 3],
    ["ArrowRight", 0],
    ["End", 3],
    ["Home", 0],
  ] as const) {
    await page.keyboard.press(key);
    expect(await headline()).toBe(HEADLINES[index]);
  }
  await page.close();
});

it("shows each result at rest where motion is unwanted", async () => {
  const { page, headline, pass } = await open({ reducedMotion: "reduce" });
  await page.getByText("Cleaned up by Tovrin").waitFor();
  await pass(9000);
  expect(await headline()).toBe(HEADLINES[0]);
  await page.getByRole("button", { name: "Show slide 4" }).click();
  await page.getByText("J'ai cinq minutes de retard.").waitFor();
  // Two pictures taken 5 s of page time apart must be equal to the byte, so the slightest movement
  // fails.
  const look = await page.screenshot();
  await pass(5000);
  expect(look.equals(await page.screenshot())).toBe(true);
  await page.close();
});
