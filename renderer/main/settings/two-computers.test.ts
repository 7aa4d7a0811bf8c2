import { expect, it, vi } from "vitest";
import { parsePreferencesWrite } from "../../../dev/cloud/stored-preferences.ts";
import type { IpcHandlerContext } from "../../../src/main/app/handler-context.ts";
import { createAccountPreferences } from "../../../src/main/settings/account-preferences.ts";
import { createLiveSettings } from "../../../src/main/settings/live-settings.ts";
import { register } from "../../../src/main/settings/settings-handlers.ts";
import { BrowserWindow } from "../../../src/main/surfaces/fake-shell.fixture.ts";
import { windowState } from "../../../src/main/surfaces/window-state.ts";
import { ENTITLEMENT_KEYS, signedOutAuthState } from "../../../src/shared/cloud/account.ts";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { AppConfig } from "../../../src/shared/settings/app-config.ts";
import { MAX_VOCABULARY_HINTS } from "../../../src/shared/settings/cleanup-rules.ts";
import { DEFAULT_CONFIG } from "../../../src/shared/settings/config-defaults.ts";
import { getSharedPreferencesFromConfig } from "../../../src/shared/settings/shared-preferences.ts";
import { createRandom } from "../../engine/scripted-machine.fixture.ts";
import { updateRuntimeField } from "../state/runtime-state.ts";
import { createSettingsDraftController } from "./settings-draft-controller.ts";
import { SETTINGS_SECTIONS } from "./settings-sections.ts";
import { useSettingsUiStore } from "./settings-ui-store.ts";
import { findSaveBlock } from "./use-save-hint.ts";

// The settings page and the controller as they are, and an account into which another computer writes
// too. Everything on the way takes its time, but nothing overtakes on the same way.

const cloud = vi.hoisted(() => ({
  fetch: async (_init: RequestInit): Promise<Response> => new Response(),
}));
vi.mock("electron", () => import("../../../src/main/surfaces/fake-shell.fixture.ts"));
vi.mock("../../../src/main/cloud/cloud-fetch.ts", () => ({
  electronNetFetch: (_address: string, init: RequestInit) => cloud.fetch(init),
}));
vi.mock("../../../src/main/settings/config-file.ts", () => ({
  saveConfig: (config: AppConfig) => config,
}));

const turn = () => new Promise((resolve) => setImmediate(resolve));

async function settle(turns = 50): Promise<void> {
  for (; turns > 0; turns -= 1) await turn();
}

function startComputer(random: (below: number) => number) {
  const pass = () => settle(random(6));
  /** A way on which things arrive in the order in which they were sent. */
  const createWay = () => {
    let last: Promise<unknown> = Promise.resolve();
    return <Thing>(thing: Thing): Promise<Thing> => {
      const arrival = last.then(pass).then(() => thing);
      last = arrival;
      return arrival;
    };
  };

  const account = {
    version: 1,
    preferences: structuredClone(getSharedPreferencesFromConfig(DEFAULT_CONFIG)),
  };
  cloud.fetch = async ({ body }) => {
    await pass();
    const write = body ? parsePreferencesWrite(JSON.parse(String(body))) : null;
    const isConflict = write !== null && write.expectedVersion !== account.version;
    if (write && !isConflict) {
      Object.assign(account, { version: account.version + 1, preferences: write.preferences });
    }
    const answer = Response.json(account, { status: isConflict ? 409 : 200 });
    await pass();
    return answer;
  };

  const entitlements = Object.fromEntries(ENTITLEMENT_KEYS.map((key) => [key, true]));
  const authState = {
    ...signedOutAuthState(),
    isAuthenticated: true,
    userId: "ada",
    entitlements,
  } as ReturnType<typeof signedOutAuthState>;
  const runtimePolicy = { cloud: { baseUrl: "http://cloud.test", endpoints: {} } } as never;
  const getCloudAuthHeaders = () => ({ Authorization: "Bearer token" });
  const liveSettings = createLiveSettings(DEFAULT_CONFIG);
  const { syncSharedPreferencesAfterAuth, ensureSharedPreferencesPulled } =
    createAccountPreferences({
      liveSettings,
      authManager: { getAuthState: () => authState, getCloudAuthHeaders } as never,
      runtimePolicy,
      loadedFromDisk: true,
    });

  const controller = createSettingsDraftController(SETTINGS_SECTIONS);
  controller.hydrate(DEFAULT_CONFIG);
  const [toPage, toController] = [createWay(), createWay()];
  windowState.windows.main = new BrowserWindow({}) as never;
  windowState.registry = {
    send: (_window: unknown, _channel: string, config: AppConfig) =>
      void toPage(config).then((arrived) => {
        updateRuntimeField("config", arrived);
        controller.replaceExternal(arrived);
      }),
  } as never;
  const handlers = new Map<string, (sender: unknown, argument: unknown) => unknown>();
  const ctx = {
    getConfig: liveSettings.getConfig,
    setConfig: liveSettings.setActiveConfig,
    getRuntimePolicy: () => runtimePolicy,
    getAuthState: () => authState,
    getCloudAuthHeaders,
    ensureFreshCloudAuth: async () => authState,
    ensureSharedPreferencesPulled,
  } as unknown as IpcHandlerContext;
  register(ctx, { handle: handlers.set.bind(handlers) } as never);
  vi.stubGlobal("document", { documentElement: { dataset: {} } });
  vi.stubGlobal("api", {
    saveCleanupRules: async (rules: unknown) =>
      toPage(await handlers.get("save-cleanup-rules")?.({}, await toController(rules))),
  } as unknown as PageBridge);

  const shownWords = () => useSettingsUiStore.getState().cleanupSettings.vocabularyHints;
  const accountRules = () => account.preferences.cleanupRules;
  return {
    account,
    pull: syncSharedPreferencesAfterAuth,
    shownWords,
    accountWords: () => accountRules().vocabularyHints,
    editHere: (edit: (words: string[]) => string[]) =>
      controller.updateDraft("cleanup", { vocabularyHints: edit(shownWords()) }),
    save: () => controller.save("cleanup"),
    editThere(edit: (words: string[]) => string[]) {
      const rules = { ...accountRules(), vocabularyHints: edit(accountRules().vocabularyHints) };
      account.preferences = { ...account.preferences, cleanupRules: rules };
      account.version += 1;
    },
  };
}

it("keeps each computer's words, whatever crosses with whatever", async () => {
  vi.spyOn(console, "info").mockReturnValue();
  const lost: string[] = [];
  for (let seed = 1; seed <= 200; seed += 1) {
    const random = createRandom(seed);
    const computer = startComputer(random);
    const expected = new Set(computer.accountWords());
    const running: Promise<unknown>[] = [];
    const save = () => running.push(computer.save().catch(() => {}));
    for (let step = 1; step <= 12; step += 1) {
      const word = `word ${step}`;
      const chance = random(8);
      if (chance < 2) {
        computer.editThere((words) => [...words, word]);
        expected.add(word);
      } else if (chance < 4) {
        computer.editHere((words) => [...words, word]);
        expected.add(word);
        save();
      } else if (chance < 5) {
        const gone = computer.shownWords().at(random(3)) ?? "";
        computer.editHere((words) => words.filter((known) => known !== gone));
        expected.delete(gone);
        save();
      } else if (chance < 7) {
        running.push(computer.pull());
      } else {
        await settle(random(40));
      }
    }
    await Promise.all(running);
    await settle();
    // What gave way to something else is still there to be saved.
    await computer.save();
    const words = computer.accountWords();
    const missing = [...expected].filter((word) => !words.includes(word));
    if (missing.length > 0) lost.push(`seed ${seed}: ${missing}`);
  }
  expect(lost).toEqual([]);
});

it("tells how many words are to go when two computers have filled the list together", async () => {
  const computer = startComputer(createRandom(1));
  const known = Array.from({ length: MAX_VOCABULARY_HINTS - 1 }, (_, index) => `known ${index}`);
  computer.editThere(() => known);
  await computer.pull();
  await settle();
  computer.editThere((words) => [...words, "theirs"]);
  computer.editHere((words) => [...words, "mine"]);
  await expect(computer.save()).rejects.toThrow();
  expect(findSaveBlock("text-cleanup")).toBe(
    "Tovrin can keep 50 custom words. Remove 1, then save.",
  );
  expect(computer.accountWords()).toEqual([...known, "theirs"]);
  computer.editHere((words) => words.slice(1));
  await computer.save();
  expect(new Set(computer.accountWords())).toEqual(new Set([...known.slice(1), "mine", "theirs"]));
});

it("leaves rules alone that the page can't show as they are", async () => {
  const { account, pull, editHere, save } = startComputer(createRandom(1));
  const replace = [
    { pattern: "tee", replace: "tea", flags: "i" },
    { pattern: "hai", replace: "hi", flags: "g", preserveCase: true } as const,
    { pattern: "tee", replace: "tea", flags: "g" },
  ];
  account.preferences.cleanupRules.replace = replace;
  await pull();
  await settle();
  editHere((words) => [...words, "Ada"]);
  await save();
  expect(account.preferences.cleanupRules).toMatchObject({ vocabularyHints: ["Tovrin", "Ada"] });
  expect(account.preferences.cleanupRules.replace).toEqual(replace);
});
