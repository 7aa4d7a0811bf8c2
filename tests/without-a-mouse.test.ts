/*
 * Walks the app's main page from the welcome view to a second sign-in with key presses alone, once
 * for each pairing of colour scheme and width. The cases share one stage, and each opens its own
 * page on it with the scripted answers below. The walk is one long chain: reach moves the focus,
 * press and choose act on it, and look waits for a view, checks it and takes its picture. Each
 * step starts from the focus the step before left behind, so moving or removing one can break
 * those after it.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { SETTINGS_NAV_GROUPS } from "../renderer/main/settings/settings-nav-groups.ts";
import { ENTITLEMENT_KEYS, signedOutAuthState } from "../src/shared/cloud/account.ts";
import { DEFAULT_CONFIG } from "../src/shared/settings/config-defaults.ts";
import { findAccessibilityFaults } from "./accessibility.ts";
import { createMainPageStage } from "./scripted-main-page.ts";

const PICTURES = join(import.meta.dirname, "../test-results/main-window");
/** More than any view has controls. */
const MAX_KEYS = 120;

/**
 * Spread first, so that the fields below it override the signed-out state.
 */
const SIGNED_IN = {
  ...signedOutAuthState(),
  isAuthenticated: true,
  displayName: "Ada Example",
  entitlements: Object.fromEntries(ENTITLEMENT_KEYS.map((key) => [key, true])),
};
const REQUEST = {
  id: 7,
  requestId: "seven",
  mode: "dictation",
  status: "success",
  startedAt: "2026-01-05T10:00:00.000Z",
  finalText: "Please send me the figures.",
  originalText: "uh please send me the figures",
  errorMessage: null,
};
const MEETING = {
  id: 3,
  createdAt: "2026-01-05 10:00:00",
  startedAt: "2026-01-05T09:00:00.000Z",
  completedAt: "2026-01-05T10:00:00.000Z",
  durationMs: 3_600_000,
  finalText: "Speaker A: The report is ready.",
  speakerCount: 1,
};
/**
 * The walk looks for text that comes from these values: id 7 shows as "Request #7", id 3 as
 * "Meeting #3", and the display name gives "Hey, Ada." after authSignIn. Change them together with
 * the steps.
 */
const ANSWERS = {
  getAuthState: signedOutAuthState(),
  getConfig: DEFAULT_CONFIG,
  getRuntimePolicy: { auth: { tovauth: { webBaseUrl: "https://tovrin.invalid" } } },
  getEngineState: {},
  listHistory: { items: [REQUEST], total: 1 },
  getHistoryEntry: { item: REQUEST },
  listMeetings: { items: [MEETING], total: 1 },
  getMeetingEntry: { item: MEETING },
  activityOperation: { kind: "meetings", items: [], total: 0, draft: null },
  invokeEngine: { ok: true, value: null },
  authSignIn: { success: true, authState: SIGNED_IN, config: DEFAULT_CONFIG },
  authSignOut: { success: true, authState: signedOutAuthState() },
};

let stage: Awaited<ReturnType<typeof createMainPageStage>>;
beforeAll(async () => {
  mkdirSync(PICTURES, { recursive: true });
  console.info(`Pictures of the main window: ${PICTURES}`);
  stage = await createMainPageStage();
});
// The stage is still undefined if beforeAll failed before creating it.
afterAll(() => stage?.close());

/** None while nothing has the keys: the whole page's text would do for a name, too. */
const nameOfFocus = (page: Page) =>
  page.evaluate(() => {
    const focused = document.activeElement?.closest("body *");
    // An aria-label wins over the text, even an empty one, since ?? passes over only null and
    // undefined.
    return focused?.ariaLabel ?? focused?.textContent?.trim();
  });

/** What has the keys without a ring that stands out from it; a text field has its caret. */
const findUnseenFocus = (page: Page) =>
  page.evaluate(() => {
    const focused = document.activeElement?.closest("body :not(input, textarea)");
    if (!focused) return null;
    const { outlineStyle, boxShadow, backgroundColor } = getComputedStyle(focused);
    // Computed shadows put the colour first, so "rgb(10, 20, 30) 0px 0px 0px 2px" yields "rgb(10,
    // 20, 30)". A spread that starts with 0 isn't matched, and neither is a colour with an alpha
    // part, which has four pieces.
    const ring = /(rgb\S+ \S+ \S+) 0px 0px 0px [1-9]/.exec(boxShadow)?.[1];
    const isSeen = outlineStyle !== "none" || (ring && ring !== backgroundColor);
    return isSeen ? null : focused.outerHTML;
  });

/** Goes on with one key until the focus is on what has a name that begins so. */
async function reach(page: Page, name: string, key = "Tab"): Promise<void> {
  for (let count = 0; count < MAX_KEYS; count += 1) {
    // Checked before the key is pressed, so a focus that is already right stays put. Only the
    // beginning has to match, so a short name can stop at an earlier control.
    if ((await nameOfFocus(page))?.startsWith(name)) return;
    await page.keyboard.press(key);
    // Soft, so one missing ring fails the test without ending the walk. Moves by other keys aren't
    // checked for a ring.
    if (key === "Tab") expect.soft(await findUnseenFocus(page)).toBeNull();
  }
  throw new Error(`The key ${key} doesn't lead to "${name}".`);
}

it.each([
  ["light", 960],
  ["dark", 960],
  ["light", 760],
  ["dark", 760],
] as const)(
  "leads through every view, menu and dialog: %s, %i px wide",
  async (colorScheme, width) => {
    const page = await stage.open({
      answers: ANSWERS,
      storage: {},
      context: { colorScheme, viewport: { width, height: 700 }, reducedMotion: "reduce" },
    });
    const press = async (name: string) => {
      await reach(page, name);
      await page.keyboard.press("Enter");
    };
    const choose = async (name: string) => {
      await reach(page, name, "ArrowDown");
      await page.keyboard.press("Enter");
    };
    /** Once it is there: somebody who can't see the page knows where he is, and can read it. */
    const look = async (view: string, sign: string) => {
      await page.getByText(sign, { exact: true }).filter({ visible: true }).first().waitFor();
      // Polled because the focus may arrive later than the text. The body has it while no control
      // does.
      await expect
        .poll(() => page.evaluate(() => document.activeElement !== document.body), {
          message: view,
        })
        .toBe(true);
      expect.soft(await findAccessibilityFaults(page), view).toEqual([]);
      await page.screenshot({ path: join(PICTURES, `${view}-${colorScheme}-${width}.png`) });
    };

    /** What opened it has the keys again once it is gone. */
    const closeDialog = async () => {
      await page.keyboard.press("Escape");
      await page.locator("[role=dialog], [role=alertdialog]").waitFor({ state: "detached" });
      await expect.poll(() => nameOfFocus(page)).toBeTruthy();
    };

    await reach(page, "Create account");
    await look("welcome", "Create account");
    // Looking doesn't move the focus, so Enter still lands on "Create account".
    await page.keyboard.press("Enter");
    await look("walkthrough", "Hey, Ada.");
    await press("Exit setup");
    await look("dictation", "Please send me the figures.");
    await press("Dismiss");
    expect(await nameOfFocus(page)).toBe("Dictation");
    await press("How it works");
    await look("guide", "How Tovrin works");
    await press("Back to Dictation");
    await press("More actions");
    await look("dictation-menu", "Delete");
    await choose("Delete");
    await look("dictation-dialog", "Delete history entry?");
    await closeDialog();

    await reach(page, "Dictation");
    // The arrow alone switches these views: no Enter comes before the next look.
    await reach(page, "Copilot", "ArrowRight");
    await look("copilot", "Launch copilot");
    await reach(page, "Meetings", "ArrowRight");
    await look("meetings", "Start Meeting");
    await reach(page, "History", "ArrowRight");
    await look("history", "Request #7");
    await press("Feedback");
    await look("history-feedback", "Cancel");
    await closeDialog();
    await press("Clear request history");
    await look("history-dialog", "Cancel");
    await closeDialog();
    // The focus is past the inner tabs by now, so the way to them is backwards. Unlike the main
    // ones, they get an Enter before their view is looked at.
    await reach(page, "Requests", "Shift+Tab");
    await page.keyboard.press("ArrowRight");
    // These tabs hand the focus on a moment later.
    await expect.poll(() => nameOfFocus(page)).toBe("Meetings");
    await page.keyboard.press("Enter");
    await look("history-meetings", "Meeting #3");

    await reach(page, "History");
    await reach(page, "Settings", "ArrowRight");
    // Taken from the app's own navigation, so a section added there is walked and pictured too.
    for (const { id, label } of SETTINGS_NAV_GROUPS.flatMap(({ items }) => items)) {
      // At 760 px the section list has to be opened first; at 960 px it is reached directly.
      if (width < 768) await press("Sections");
      await press(label);
      // The label may already be visible in the navigation, so its text alone wouldn't prove that
      // the section has opened.
      await page.locator(`#settings-section-${id}`).waitFor();
      await look(`settings-${id}`, label);
    }
    await press("Settings actions");
    await choose("Reset to defaults");
    await look("settings-reset", "Reset this page to defaults?");
    // The first question isn't closed before this; the walk goes straight on from it to the wider
    // reset.
    await press("Reset all settings across the app");
    await look("settings-reset-all", "Reset all settings?");
    await closeDialog();

    await press("Open user menu");
    await look("user-menu", "Sign out");
    await choose("Sign out");
    await look("signed-out", "Create account");
    await page.keyboard.press("Enter");
    // This second sign-in is expected to end at "Dictation", without the walkthrough that followed
    // the first.
    await expect.poll(() => nameOfFocus(page)).toBe("Dictation");
    await page.close();
  },
);
