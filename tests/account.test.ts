/*
 * Runs the application against a local development cloud and follows one account through a browser
 * sign-in, settings changes, a kill in the middle of saving, token renewal and a sign-out with the
 * cloud stopped. The tests share `home`, `cloud`, `page` and `run`, and later ones build on what
 * earlier ones left, so they have to run in their written order. `start` can be called again on
 * the same home folder, which is how a restarted application finds the stored session and
 * settings.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type DevCloud, startDevCloud } from "../dev/cloud/server.ts";
import { findChromium } from "../dev/shell/chromium.ts";
import type { PublicAuthState } from "../src/shared/cloud/account.ts";
import { SIGN_IN_QUERY } from "../src/shared/cloud/protocol.ts";
import type { AppConfig } from "../src/shared/settings/app-config.ts";
import { DEFAULT_CONFIG } from "../src/shared/settings/config-defaults.ts";
import { keepOutOfLogs } from "./harness/private-texts.ts";
import { waitFor } from "./harness/start-shell.ts";
import { startTovrin, type TovrinRun } from "./harness/start-tovrin.ts";

// One account, from its sign-in to its sign-out, through restarts and a service that comes and goes.

const NAME = "Ada Example";
const home = mkdtempSync(join(tmpdir(), "tovrin-test-"));
/**
 * Tests read these files directly to see what is on disk, whatever the running application
 * reports.
 */
const file = (name: string) => join(home, ".config/Tovrin-Desktop-Dev", name);

let cloud: DevCloud;
let browser: Browser;
let page: Page;
let run: TovrinRun;

beforeAll(async () => {
  keepOutOfLogs(NAME);
  cloud = await startDevCloud({ port: 0 });
  browser = await chromium.launch({ executablePath: findChromium() });
  page = await browser.newPage();
  await start();
});
// If `beforeAll` failed halfway, some of these are still unset; the `?.` lets the cleanup go on to
// the folder. The application stops before its home is removed.
afterAll(async () => {
  await run?.stop();
  await browser?.close();
  await cloud?.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

async function start(): Promise<void> {
  run = startTovrin({
    home,
    env: { TOVRIN_CLOUD_BASE_URL: cloud.baseUrl, SHELL_EXTERNAL_LINKS: "record" },
  });
  await run.waitForLine('"stage":"background-auth-completed"');
}

/** Starts a sign-in and answers the address that the user's browser is sent to. */
async function openSignInPage(): Promise<URL> {
  // Counted before the sign-in starts, so that index `opened` is the first address added after it.
  // With one address from an earlier sign-in, `next` looks at index 1 until something stands
  // there.
  const opened = (await run.shell.openedAddresses()).length;
  // The promise settles only when the browser part is done, so `void` lets this call return at
  // once. It is kept on `globalThis` for a test to await later.
  await run.inPage("main", "void (globalThis.signingIn = api.authSignIn())");
  const next = async () => (await run.shell.openedAddresses())[opened];
  return new URL(await waitFor("the sign-in page", next));
}

const callbackOf = (address: URL, query: string) =>
  `${address.searchParams.get(SIGN_IN_QUERY.callback)}?${query}`;
const userName = () => run.inPage("main", "api.getAuthState().then((state) => state.displayName)");
const settings = () => run.inPage<AppConfig>("main", "api.getConfig()");
const save = (change: object) => run.inPage("main", `api.saveConfig(${JSON.stringify(change)})`);

it("signs in through the browser, whatever other pages send meanwhile", async () => {
  const address = await openSignInPage();
  const state = address.searchParams.get(SIGN_IN_QUERY.state) ?? "";
  // The cloud really issues this code, for the state "guess". What doesn't fit is the state, which
  // differs from the one in the sign-in address.
  const foreign = cloud.issueSignInCode("guess", "Mallory", "pro");
  await page.goto(callbackOf(address, `code=${foreign}&state=guess`));
  await page.getByText("This sign-in is no longer valid.").waitFor();
  expect(await userName()).toBe("");

  // The refused callback must not have ended the waiting sign-in: the same address is used to
  // complete it.
  await page.goto(address.href);
  await page.getByLabel("Your name").fill(NAME);
  await page.getByRole("button", { name: "Sign in with Pro" }).click();
  await page.getByText("Return to Tovrin to continue.").waitFor();
  expect(await run.inPage("main", "signingIn")).toMatchObject({ success: true });
  expect(await userName()).toBe(NAME);

  const second = await openSignInPage();
  // This time the state is a real one, but it belongs to the first sign-in, which is complete. The
  // second has its own, so the callback is refused and the name stays.
  const code = cloud.issueSignInCode(state, "Mallory", "pro");
  await page.goto(callbackOf(second, `code=${code}&state=${state}`));
  await page.getByText("This sign-in is no longer valid.").waitFor();
  expect(await userName()).toBe(NAME);
});

it("tells the engine of a change that the main page saved", async () => {
  // The listener has to be in place before the save, or the change could pass unheard. The promise
  // keeps the first change it is told of.
  await run.inPage(
    "engine",
    "void (globalThis.told = new Promise((done) => api.onConfigStateChanged(done)))",
  );
  expect(await save({ output: { clipboard: false } })).toMatchObject({ success: true });
  expect(await run.inPage("engine", "told")).toMatchObject({ output: { clipboard: false } });
  // These two changes are also what the next test looks for after its restart.
  await run.inPage("main", `api.saveCleanupRules({ vocabularyHints: ["Kubernetes"] })`);
  await save({ routing: { transcription: { mode: "local" } } });
});

it("starts again signed in, with whole settings, after it was killed while it saved", async () => {
  // The loop has no end, so the kill falls among running saves.
  await run.inPage(
    "main",
    `void (async () => {
      for (let width = 900; ; width += 1) await api.saveConfig({ app: { window: { width } } });
    })()`,
  );
  // The width starts at 900, so ": 91" first fits at 910, after ten earlier saves. The restarted
  // application must therefore show more than 909.
  await waitFor("the saves", () => readFileSync(file("config.json"), "utf8").includes(": 91"));
  run.process.kill("SIGKILL");
  await run.stop();

  // Without an answer of the preferences service: the file knows whose preferences it holds.
  cloud.script.refuseNext({ path: "/v1/preferences", status: 503 });
  await start();
  await run.waitForLine('"stage":"cloud-preferences-completed"');
  expect(await userName()).toBe(NAME);
  expect(await settings()).toMatchObject({
    app: { window: { width: expect.toSatisfy((width) => width > 909) } },
    cleanupRules: { vocabularyHints: ["Kubernetes"] },
    routing: { transcription: { mode: "local" } },
  });
  expect(
    await run.inPage("main", `api.saveCleanupRules({ vocabularyHints: ["Grafana"] })`),
  ).toMatchObject({ success: true, vocabularyHints: ["Grafana"] });
});

it("renews its token before it runs out", async () => {
  // The lifetime counts for tokens issued from now on, hence the refresh right after it.
  cloud.script.apiTokenLifetimeMs = 4000;
  await run.inPage("main", "api.authRefresh()");
  // Three different expiry times mean at least two renewals. At each look the expiry must still
  // lie ahead; without one, `Date.parse` gives NaN, which fails the comparison too.
  const expiries = new Set<number>();
  while (expiries.size < 3) {
    const { tokenExpiresAt } = await run.inPage<PublicAuthState>("main", "api.getAuthState()");
    const expiresAtMs = Date.parse(tokenExpiresAt ?? "");
    expect(expiresAtMs).toBeGreaterThan(Date.now());
    expiries.add(expiresAtMs);
    await pause(100);
  }
});

it("changes nothing of the account's while the service is gone, but signs out", async () => {
  // `afterAll` stops the cloud once more, so `stop` has to bear a second call.
  await cloud.stop();
  const before = readFileSync(file("config.json"), "utf8");
  expect(await save({ output: { paste: false } })).toEqual({
    success: false,
    error: "preferences fetch failed: fetch failed: net::ERR_CONNECTION_REFUSED",
  });
  expect(readFileSync(file("config.json"), "utf8")).toBe(before);
  expect((await settings()).output.paste).toBe(true);
  // Unlike `output.paste`, this setting can be saved without the service.
  expect(await save({ app: { privacy: { historyRetentionDays: 30 } } })).toMatchObject({
    success: true,
  });

  expect(await run.inPage("main", "api.authSignOut()")).toMatchObject({
    success: true,
    authState: { isAuthenticated: false },
  });
  expect(existsSync(file("auth-session.bin"))).toBe(false);
  expect((await settings()).cleanupRules).toEqual(DEFAULT_CONFIG.cleanupRules);
});
