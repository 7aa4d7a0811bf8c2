import { beforeEach, expect, it, vi } from "vitest";
import type { IpcHandlerContext } from "../../../src/main/app/handler-context.ts";
import { register as registerMeetingSettings } from "../../../src/main/meetings/meeting-settings-handlers.ts";
import { loadConfig } from "../../../src/main/settings/config-file.ts";
import { register as registerSettings } from "../../../src/main/settings/settings-handlers.ts";
import { diffTrackedSettings } from "../../../src/main/telemetry/setting-changes.ts";
import { ENTITLEMENT_KEYS, signedOutAuthState } from "../../../src/shared/cloud/account.ts";
import { REQUEST_MEMBERS } from "../../../src/shared/ipc/bridge-members.ts";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { AppConfig, SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import { DEFAULT_CONFIG } from "../../../src/shared/settings/config-defaults.ts";
import { LOCAL_DICTATION_MODEL_IDS } from "../../../src/shared/settings/local-model-ids.ts";
import { updateRuntimeField } from "../state/runtime-state.ts";
import { DRAFT_SECTION_OF_PAGE } from "./draft-section-of-page.ts";
import { createSettingsDraftController } from "./settings-draft-controller.ts";
import { SETTINGS_SECTIONS } from "./settings-sections.ts";

vi.mock("electron", () => import("../../../src/main/surfaces/fake-shell.fixture.ts"));
vi.mock("../../../src/main/models/meeting-model.ts", () => ({
  getMeetingModelStatus: () => ({ downloaded: true }),
}));
vi.mock("../../../src/main/cloud/cloud-fetch.ts", () => ({
  /** The account takes whatever it is given. */
  electronNetFetch: async (_address: string, { body }: RequestInit) => {
    const { preferences = {} } = body ? JSON.parse(String(body)) : {};
    return Response.json({ success: true, version: 1, preferences });
  },
}));

type Fields = Record<string, unknown>;
type Section = keyof typeof SETTINGS_SECTIONS;

/** What each setting is changed to, where it is no switch. */
const CHANGES: Partial<Record<Section, Fields>> = {
  profile: { background: "I teach.", writingStyle: "Brief." },
  cleanup: { vocabularyHints: ["Anna"], otherInstructions: "Metric units.", replaceRules: [] },
  transcription: {
    mode: "local",
    transcriptionLanguage: "de",
    transcriptionLanguageHints: ["fr"],
    localModel: LOCAL_DICTATION_MODEL_IDS.multilingual,
    improveWritingStartMode: "raw",
    liveTranscriptPreviewMode: "full",
    liveTranscriptPreviewWidth: "wide",
  },
  meeting: { mode: "local" },
  hotkeys: { baseAssistantHotkey: "Ctrl+Alt", dictationLatchKey: "D", copilotLatchKey: "V" },
  privacy: { historyRetentionDays: 7 },
  app: {
    theme: "dark",
    overlayOpacity: "0.5",
    overlaySizeScale: "1.20",
    overlayIdleQuickLineSnoozedUntilMs: 9,
    overlayPositionMode: "cursor-display",
    microphonePermissionMode: "continuous",
    microphoneInputDeviceId: "usb",
  },
};
/** There is only one of each, or the account decides. */
const NO_CHOICE = [
  "transcription.offlineCleanupModel",
  "meeting.localModel",
  "meeting.cloudEnabled",
];
/** Languages are expected only where none is chosen. */
const CHANGED_BEFORE: Record<string, Fields> = {
  "transcription.transcriptionLanguageHints": { transcriptionLanguage: "auto" },
};
const NOT_COUNTED = [
  "profile.background",
  "profile.writingStyle",
  "transcription.transcriptionLanguageHints",
  "app.overlayOpacity",
  "app.overlaySizeScale",
  "app.overlayIdleQuickLineSnoozedUntilMs",
  "app.onboardingFullscreenEnabled",
];
/** Where the mini bar stands and how large it is was done by hand. */
const KEPT_BY_A_RESET = ["app.overlaySizeScale", "app.overlayPositionMode"];

let config: AppConfig;
let controller: ReturnType<typeof createSettingsDraftController>;

beforeEach(() => {
  config = DEFAULT_CONFIG;
  const entitlements = Object.fromEntries(ENTITLEMENT_KEYS.map((key) => [key, true]));
  const authState = { ...signedOutAuthState(), isAuthenticated: true, userId: "ada", entitlements };
  updateRuntimeField("authState", authState as never);
  const ctx = {
    getConfig: () => config,
    setConfig: (next: AppConfig) => {
      config = next;
    },
    getRuntimePolicy: () => ({ cloud: { baseUrl: "http://cloud.test", endpoints: {} } }),
    getAuthState: () => authState,
    getCloudAuthHeaders: () => ({ Authorization: "Bearer token" }),
    ensureFreshCloudAuth: async () => authState,
  } as unknown as IpcHandlerContext;
  const handlers = new Map<string, (sender: unknown, argument: unknown) => unknown>();
  const registry = { handle: handlers.set.bind(handlers) } as never;
  registerSettings(ctx, registry);
  registerMeetingSettings(ctx, registry);
  const members = Object.entries(REQUEST_MEMBERS).map(([member, [channel]]) => [
    member,
    async (argument: unknown) => handlers.get(channel)?.({}, argument),
  ]);
  vi.stubGlobal("api", {
    ...(Object.fromEntries(members) as PageBridge),
    getLocalTranscriptionModelStatus: async () => ({ downloaded: true }),
  });
  vi.stubGlobal("document", { documentElement: { dataset: {} } });
  controller = createSettingsDraftController(SETTINGS_SECTIONS);
  controller.hydrate(config);
});

const project = (section: Section, from: AppConfig) =>
  SETTINGS_SECTIONS[section].project(from) as Fields;

const SETTINGS = Object.entries(DRAFT_SECTION_OF_PAGE).flatMap(([page, section]) =>
  Object.keys(project(section, DEFAULT_CONFIG))
    .filter((field) => !NO_CHOICE.includes(`${section}.${field}`))
    .map((field) => [section, field, page as SettingsSectionId] as const),
);

it.each(SETTINGS)("saves, counts and resets %s.%s", async (section, field, page) => {
  const setting = `${section}.${field}`;
  const save = (changes: Fields) => {
    controller.updateDraft(section, changes);
    return controller.save(section);
  };
  await save(CHANGED_BEFORE[setting] ?? {});
  const before = config;
  const initial = project(section, before)[field];
  const changed = typeof initial === "boolean" ? !initial : CHANGES[section]?.[field];
  expect(changed, "Another value is to be named above.").toBeDefined();
  await save({ [field]: changed });
  expect(project(section, loadConfig().config)).toEqual({
    ...project(section, before),
    [field]: changed,
  });
  expect(diffTrackedSettings(before, config).length === 0).toBe(NOT_COUNTED.includes(setting));

  await controller.reset(section, () => api.resetSettingsSection(page));
  expect(project(section, config)[field]).toEqual(
    KEPT_BY_A_RESET.includes(setting) ? changed : project(section, DEFAULT_CONFIG)[field],
  );
});
