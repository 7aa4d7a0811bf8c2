import { formatUserFacingErrorText } from "../../../src/shared/errors/user-facing-error.ts";
import type { OperationResult } from "../../../src/shared/ipc/operation-result.ts";
import type { AppConfig } from "../../../src/shared/settings/app-config.ts";
import { mergeEditedTree } from "../../../src/shared/settings/merge-edited-tree.ts";
import { isRecord } from "../../../src/shared/value-kinds.ts";
import { updateRuntimeField } from "../state/runtime-state.ts";
import type { SettingsSection } from "./settings-section.ts";
import { SETTINGS_SECTIONS } from "./settings-sections.ts";
import {
  NO_STATUS,
  SECTION_FIELDS,
  SETTINGS_DRAFT_SECTIONS,
  type SettingsDraft,
  type SettingsDraftSection,
  type SettingsStatus,
  useSettingsUiStore,
} from "./settings-ui-store.ts";

type Answer = OperationResult<{ config: AppConfig }>;
type Sections = { [Section in SettingsDraftSection]: SettingsSection<SettingsDraft<Section>> };

/** A save that the controller has not answered yet. */
interface SaveInFlight {
  key: SettingsDraftSection;
  sent: unknown;
}

/** They belong to whoever is signed in, and go when somebody else is. */
const ACCOUNT_SECTIONS = ["profile", "cleanup", "output", "transcription"] as const;

const isSameSetting = (one: unknown, other: unknown) =>
  JSON.stringify(one) === JSON.stringify(other);

function readConfig(answer: Answer, action: "save" | "reset"): AppConfig {
  const name = action === "save" ? "Save" : "Reset";
  if (answer?.success !== true) throw new Error(answer?.error || `${name} failed.`);
  if (isRecord(answer.config)) return answer.config;
  throw new Error(`Settings ${action} response did not include a normalized config.`);
}

/**
 * Keeps what the user changes apart from what is saved. Saves and resets run one at a time; settings
 * that arrive from elsewhere reach every field that the user has not touched.
 */
export function createSettingsDraftController(sections: Sections) {
  let saved: AppConfig | null = null;
  /** What each page was last told is saved. The account has a say in it, so it can't be asked again. */
  const projections = new Map<SettingsDraftSection, unknown>();
  let queue: Promise<unknown> = Promise.resolve();
  let inFlight: SaveInFlight | null = null;
  /** Saves that have not begun: they will send the newest draft, so one of a section is enough. */
  const waitingSaves = new Map<SettingsDraftSection, Promise<AppConfig>>();

  const store = useSettingsUiStore;
  const sectionOf = (key: SettingsDraftSection) => sections[key] as SettingsSection<unknown>;
  const getDraft = (key: SettingsDraftSection): unknown => store.getState()[SECTION_FIELDS[key][0]];
  const isDirty = (key: SettingsDraftSection) => store.getState()[SECTION_FIELDS[key][2]];

  function setStatus(key: SettingsDraftSection, status: SettingsStatus): void {
    store.setState({ [SECTION_FIELDS[key][1]]: status });
  }

  /** Shows a draft. One that is shown already disturbs nobody, such as a hotkey being recorded. */
  function show(key: SettingsDraftSection, draft: unknown): void {
    const [draftField, , dirtyField] = SECTION_FIELDS[key];
    const dirty = !saved || !isSameSetting(draft, sectionOf(key).project(saved));
    const isNews = !isSameSetting(getDraft(key), draft);
    store.setState({ [dirtyField]: dirty, ...(isNews ? { [draftField]: draft } : {}) });
    if (isNews) sectionOf(key).onShown?.(draft);
  }

  /** `answered` is the save that these settings answer. */
  function adopt(config: AppConfig, answered?: SaveInFlight): void {
    saved = config;
    for (const key of SETTINGS_DRAFT_SECTIONS) {
      const next = sectionOf(key).project(config);
      const isAnswered = key === answered?.key;
      const before = isAnswered ? answered.sent : projections.get(key);
      projections.set(key, next);
      // So that the answer does not take what has just arrived for a change of the user.
      if (!answered && key === inFlight?.key) {
        inFlight.sent = mergeEditedTree(before, inFlight.sent, next);
      }
      const isTouched = isAnswered || isDirty(key);
      show(key, isTouched ? mergeEditedTree(before, getDraft(key), next) : next);
    }
  }

  function commit(config: AppConfig, answered?: SaveInFlight): void {
    adopt(config, answered);
    updateRuntimeField("config", config);
  }

  function discard(key: SettingsDraftSection): void {
    if (!saved) {
      console.warn(`[settings] Discard ignored for "${key}": settings are not hydrated yet.`);
      return;
    }
    const draft = sectionOf(key).project(saved);
    // It is too late to call a save back: its answer then is what there is to show.
    if (key === inFlight?.key) inFlight.sent = draft;
    show(key, draft);
    setStatus(key, NO_STATUS);
  }

  function enqueue<Result>(task: () => Promise<Result>): Promise<Result> {
    const run = queue.then(task);
    queue = run.catch(() => {});
    return run;
  }

  async function runSave(key: SettingsDraftSection): Promise<AppConfig> {
    waitingSaves.delete(key);
    try {
      if (!saved) throw new Error("Settings are not hydrated.");
      const draft = getDraft(key);
      const save = { key, sent: draft };
      inFlight = save;
      setStatus(key, { message: "Saving...", isError: false });
      const config = readConfig(await sectionOf(key).save(draft, saved), "save");
      commit(config, save);
      setStatus(key, { message: "Settings saved", isError: false });
      return config;
    } catch (error) {
      const message = formatUserFacingErrorText(error, `${key} settings save`);
      setStatus(key, { message, isError: true });
      throw error;
    } finally {
      inFlight = null;
    }
  }

  async function runReset(
    keys: readonly SettingsDraftSection[],
    operation: string,
    action: () => Promise<Answer>,
  ): Promise<AppConfig> {
    try {
      const config = readConfig(await action(), "reset");
      commit(config);
      keys.forEach(discard);
      return config;
    } catch (error) {
      const message = formatUserFacingErrorText(error, operation);
      for (const key of keys) setStatus(key, { message, isError: true });
      throw error;
    }
  }

  return {
    /** The settings of a start or of another account: unsaved changes go. */
    hydrate(config: AppConfig): void {
      saved = config;
      for (const key of SETTINGS_DRAFT_SECTIONS) {
        const draft = sectionOf(key).project(config);
        projections.set(key, draft);
        show(key, draft);
      }
    },
    /** Settings that changed elsewhere: unsaved changes stay. */
    replaceExternal: (config: AppConfig): void => adopt(config),
    updateDraft<Section extends SettingsDraftSection>(
      key: Section,
      changes: Partial<SettingsDraft<Section>>,
    ): void {
      const draft = { ...Object(getDraft(key)), ...changes };
      show(key, sectionOf(key).normalize?.(draft) ?? draft);
    },
    discard,
    clearAccountDrafts(): void {
      if (saved) ACCOUNT_SECTIONS.forEach(discard);
    },
    /** Sends the newest draft, whatever it was when the save was asked for. Rejects on failure. */
    save(key: SettingsDraftSection): Promise<AppConfig> {
      const save = waitingSaves.get(key) ?? enqueue(() => runSave(key));
      waitingSaves.set(key, save);
      return save;
    },
    reset: (key: SettingsDraftSection, action: () => Promise<Answer>) =>
      enqueue(() => runReset([key], `${key} settings reset`, action)),
    resetAll: (action: () => Promise<Answer>) =>
      enqueue(() => runReset(SETTINGS_DRAFT_SECTIONS, "all settings reset", action)),
    setStatus,
    getDirtySections: () => SETTINGS_DRAFT_SECTIONS.filter(isDirty),
    /** Whether there is something to ask about: not what is on its way to be saved. */
    wouldLoseChanges: (key: SettingsDraftSection): boolean =>
      isDirty(key) &&
      !waitingSaves.has(key) &&
      !(key === inFlight?.key && isSameSetting(getDraft(key), inFlight.sent)),
  };
}

export const settingsDraftController = createSettingsDraftController(SETTINGS_SECTIONS);
