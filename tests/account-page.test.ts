/*
 * Drives the sign-in button on a staged page and settles each attempt by hand, in the order the
 * test chooses. That makes it possible to let an older attempt succeed while a newer one is still
 * open, and to fail the newer one afterwards.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { signedOutAuthState } from "../src/shared/cloud/account.ts";
import { DEFAULT_CONFIG } from "../src/shared/settings/config-defaults.ts";
import { answerRequest, createMainPageStage } from "./scripted-main-page.ts";

const SIGNED_IN = { ...signedOutAuthState(), isAuthenticated: true, displayName: "Ada" };
const ANSWERS = {
  getAuthState: signedOutAuthState(),
  getConfig: DEFAULT_CONFIG,
  getRuntimePolicy: {},
  getEngineState: {},
  listHistory: { items: [], total: 0 },
  invokeEngine: { ok: true, value: null },
};

let stage: Awaited<ReturnType<typeof createMainPageStage>>;
beforeAll(async () => {
  stage = await createMainPageStage();
});
// The stage is still undefined if its creation failed.
afterAll(() => stage?.close());

it("says that a sign-in was cancelled, and nothing of other attempts once one succeeded", async () => {
  const page = await stage.open({ answers: ANSWERS });
  const signIn = page.getByRole("button", { name: "Sign in" });
  // Attempts count from 0 over the whole test, so the cancelled one is 0 and the double click
  // makes 1 and 2.
  const answer = (attempt: number, result: object) =>
    answerRequest(page, "authSignIn", attempt, result);

  await signIn.click();
  await answer(0, { success: false, error: "Sign-in was cancelled." });
  await page.getByRole("status").filter({ hasText: "You were not signed in." }).waitFor();

  // Clicked twice: the browser shows two pages, and one of them is used.
  await signIn.click();
  await signIn.click();
  await answer(1, { success: true, authState: SIGNED_IN, config: DEFAULT_CONFIG });
  await page.getByRole("tab", { name: "Settings" }).click();
  await page.locator('[data-settings-section="account"]').click();
  const status = page.getByRole("status").filter({ hasText: /^Signed in\.$/ });
  await status.waitFor();
  await answer(2, { success: false, error: "Authentication timed out." });
  // The late failure should change nothing, so there is no event to wait for. `count()` doesn't
  // wait either: without the pause it could look before a wrong message had replaced the right
  // one.
  await page.waitForTimeout(200);
  expect(await status.count()).toBe(1);
  await page.close();
});
