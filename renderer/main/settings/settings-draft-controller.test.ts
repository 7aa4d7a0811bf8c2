import { beforeEach, expect, it, vi } from "vitest";
import { signedOutAuthState } from "../../../src/shared/cloud/account.ts";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { AppConfig, DeepPartial } from "../../../src/shared/settings/app-config.ts";
import { DEFAULT_CONFIG } from "../../../src/shared/settings/config-defaults.ts";
import { simplemerge } from "../../../src/shared/settings/simplemerge.ts";
import { updateRuntimeField } from "../state/runtime-state.ts";
import { createSettingsDraftController } from "./settings-draft-controller.ts";
import { SETTINGS_SECTIONS } from "./settings-sections.ts";
import { useSettingsUiStore } from "./settings-ui-store.ts";

const page = useSettingsUiStore.getState;

/** The controller's side: it holds each save until the test lets it answer. */
function startSettings() {
  let stored: AppConfig = structuredClone(DEFAULT_CONFIG);
  const requests: { patch: DeepPartial<AppConfig>; answer(error?: string): void }[] = [];
  const saveConfig = (patch: DeepPartial<AppConfig>) =>
    new Promise((resolve) => {
      requests.push({
        patch,
        answer(error) {
          if (!error) stored = simplemerge(stored, patch);
          resolve(error ? { success: false, error } : { success: true, config: stored });
        },
      });
    });
  vi.stubGlobal("api", { saveConfig } as unknown as PageBridge);
  vi.stubGlobal("document", { documentElement: { dataset: {} } });
  const controller = createSettingsDraftController(SETTINGS_SECTIONS);
  controller.hydrate(stored);
  return {
    controller,
    requests,
    pushFromElsewhere(patch: DeepPartial<AppConfig>) {
      stored = simplemerge(stored, patch);
      controller.replaceExternal(stored);
    },
  };
}

const turn = () => new Promise((resolve) => setTimeout(resolve));

beforeEach(() => useSettingsUiStore.setState(useSettingsUiStore.getInitialState(), true));

it("is clean again once every change was taken back", () => {
  const { controller } = startSettings();
  controller.updateDraft("output", { paste: false });
  expect(controller.getDirtySections()).toEqual(["output"]);
  controller.updateDraft("output", { paste: true });
  expect(controller.getDirtySections()).toEqual([]);
});

it("sends one save for two requests, with the newest draft, and one section after the other", async () => {
  const { controller, requests } = startSettings();
  controller.updateDraft("output", { paste: false });
  const first = controller.save("output");
  const second = controller.save("output");
  controller.updateDraft("output", { clipboard: false });
  const other = controller.save("privacy");
  await turn();
  expect(requests.map(({ patch }) => patch)).toEqual([
    { output: { paste: false, clipboard: false } },
  ]);
  requests[0]?.answer("No connection.");
  await expect(first).rejects.toThrow("No connection.");
  await expect(second).rejects.toThrow("No connection.");
  expect(page()).toMatchObject({ outputDirty: true, outputStatus: { isError: true } });
  await turn();
  requests[1]?.answer();
  await other;
  expect(page().privacyStatus).toEqual({ message: "Settings saved", isError: false });
});

it("keeps a change that is taken back while it is being saved", async () => {
  const { controller, requests } = startSettings();
  controller.updateDraft("app", { playStartSound: false });
  const save = controller.save("app");
  await turn();
  controller.updateDraft("app", { playStartSound: true });
  requests[0]?.answer();
  await save;
  expect(page()).toMatchObject({ appSettings: { playStartSound: true }, appSettingsDirty: true });
});

it("lets the user go on while it saves, and shows what was saved to whoever discards too late", async () => {
  const { controller, requests } = startSettings();
  controller.updateDraft("app", { playStartSound: false });
  expect(controller.wouldLoseChanges("app")).toBe(true);
  const save = controller.save("app");
  expect(controller.wouldLoseChanges("app")).toBe(false);
  await turn();
  expect(controller.wouldLoseChanges("app")).toBe(false);
  controller.updateDraft("app", { playStopSound: false });
  expect(controller.wouldLoseChanges("app")).toBe(true);
  controller.discard("app");
  requests[0]?.answer();
  await save;
  expect(page()).toMatchObject({
    appSettings: { playStartSound: false, playStopSound: true },
    appSettingsDirty: false,
  });
});

it("lets settings from elsewhere reach what the user has not touched, also during a save", async () => {
  const { controller, requests, pushFromElsewhere } = startSettings();
  controller.updateDraft("app", { playStartSound: false });
  pushFromElsewhere({ app: { overlay: { positionMode: "cursor-display" } } });
  expect(page().appSettings).toMatchObject({
    playStartSound: false,
    overlayPositionMode: "cursor-display",
  });
  const save = controller.save("app");
  await turn();
  pushFromElsewhere({ app: { startup: { launchAtLogin: true } } });
  requests[0]?.answer();
  await save;
  // The save was sent before the last push, and so took its value back.
  expect(page()).toMatchObject({
    appSettings: { playStartSound: false, launchAtLogin: false },
    appSettingsDirty: false,
  });
});

it("takes a right that the account gets meanwhile for no change of the user", () => {
  const { controller, pushFromElsewhere } = startSettings();
  controller.updateDraft("transcription", { liveTranscriptPreviewMode: "off" });
  expect(page().transcriptionSettings.mode).toBe("local");
  const { entitlements, ...account } = signedOutAuthState();
  updateRuntimeField("authState", {
    ...account,
    entitlements: { ...entitlements, cloudAccess: true },
  });
  pushFromElsewhere({});
  expect(page().transcriptionSettings).toMatchObject({
    mode: "cloud",
    liveTranscriptPreviewMode: "off",
  });
  updateRuntimeField("authState", signedOutAuthState());
});

it("disturbs nobody, such as a hotkey being recorded, when the settings come without news", () => {
  const { pushFromElsewhere } = startSettings();
  const shown = page().hotkeysSettings;
  pushFromElsewhere({ output: { paste: false } });
  expect(page().hotkeysSettings).toBe(shown);
  pushFromElsewhere({ app: { copilotLatchKey: "V" } });
  expect(page().hotkeysSettings.copilotLatchKey).toBe("V");
});

it("keeps an unsaved word beside those that arrive from another computer", () => {
  const { controller, pushFromElsewhere } = startSettings();
  controller.updateDraft("cleanup", { vocabularyHints: ["Tovrin", "Quillfeather"] });
  pushFromElsewhere({ cleanupRules: { vocabularyHints: ["Tovrin", "Lemongrass"] } });
  expect(page().cleanupSettings.vocabularyHints).toEqual(["Tovrin", "Quillfeather", "Lemongrass"]);
});

it("drops what belongs to the account when somebody else signs in", () => {
  const { controller } = startSettings();
  controller.updateDraft("profile", { background: "I teach. " });
  controller.updateDraft("hotkeys", { copilotLatchKey: "V" });
  expect(page().profileSettings.background).toBe("I teach. ");
  controller.clearAccountDrafts();
  expect(page().profileSettings.background).toBe("");
  expect(controller.getDirtySections()).toEqual(["hotkeys"]);
});

it("brings stored cleanup rules into the editor and back unchanged", async () => {
  const { controller } = startSettings();
  const dashes = { pattern: "[\\u2013\\u2014]", replace: ", ", flags: "g" };
  const config = structuredClone(DEFAULT_CONFIG);
  config.cleanupRules.replace.push(dashes, { pattern: "\\b\\b", replace: "", flags: "g" });
  controller.replaceExternal(config);
  const rows = page().cleanupSettings.replaceRules;
  expect(rows.map(({ pattern, wholeWord }) => [pattern, wholeWord])).toEqual([
    ["\u2013", false],
    ["\u2014", false],
    [";", false],
    ["ain't", true],
    ["\\b\\b", false],
  ]);
  const saveCleanupRules = vi.fn(async () => ({ success: true, config }));
  vi.stubGlobal("api", { saveCleanupRules } as unknown as PageBridge);
  controller.updateDraft("cleanup", { vocabularyHints: ["Alpha"] });
  await controller.save("cleanup");
  expect(saveCleanupRules).toHaveBeenCalledWith(
    expect.objectContaining({
      vocabularyHints: ["Alpha"],
      replace: [...DEFAULT_CONFIG.cleanupRules.replace, config.cleanupRules.replace.at(-1)],
    }),
  );
});
