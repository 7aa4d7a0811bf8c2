import type { WebContents } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { OperationFailure, OperationResult } from "../../shared/ipc/operation-result.ts";
import type {
  AppConfig,
  DeepPartial,
  HotkeySettings,
  SettingsSectionId,
} from "../../shared/settings/app-config.ts";
import {
  type CleanupRulesForm,
  normalizeVocabularyHints,
} from "../../shared/settings/cleanup-rules.ts";
import {
  normalizeCleanupRules,
  normalizeConfig,
  normalizeUserContext,
} from "../../shared/settings/config-normalize.ts";
import { validateHotkeySettings } from "../../shared/settings/hotkey-grammar.ts";
import { mergeEditedTree } from "../../shared/settings/merge-edited-tree.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import { fieldsOf } from "../../shared/value-kinds.ts";
import { denyFeature, getAuthState, hasEntitlement } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { registerHotkey } from "../hotkeys/hotkeys.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { whenPageLeaves } from "../surfaces/page-departure.ts";
import { persistConfigWithSharedSync, persistLocalConfig } from "./persist-settings.ts";
import { buildAllSettingsResetPatch, buildSectionResetPatch } from "./settings-reset.ts";

const SIGN_IN_FOR_CONTEXT = "Sign in to use cloud user preferences.";

/** A failure is an answer too: the page shows its text. */
async function answer<Reply>(
  save: () => Reply | Promise<Reply>,
): Promise<Reply | OperationFailure> {
  try {
    return await save();
  } catch (error) {
    return { success: false, error: errorMessage(error) };
  }
}

async function saveConfigPatch(ctx: IpcHandlerContext, patch: DeepPartial<AppConfig>) {
  const live = ctx.getConfig();
  const routing = fieldsOf(patch.routing);
  const { mode } = fieldsOf(routing.transcription);
  const asksForCloud = (Boolean(mode) && mode !== "local") || Boolean(routing.llm);
  if (asksForCloud && !hasEntitlement(ctx, "cloudAccess")) return denyFeature();

  const turnsIdleLineOn =
    patch.app?.overlay?.idleQuickLineEnabled === true && !live.app.overlay.idleQuickLineEnabled;
  const next = simplemerge(
    simplemerge(live, patch),
    turnsIdleLineOn ? { app: { overlay: { idleQuickLineSnoozedUntilMs: 0 } } } : {},
  );
  const { saved } = await persistConfigWithSharedSync(ctx, next);
  return { success: true, config: saved } as const;
}

async function saveUserContext(ctx: IpcHandlerContext, profile: unknown) {
  const next = { ...ctx.getConfig(), userContext: normalizeUserContext(profile) };
  const { saved, cloudSync } = await persistConfigWithSharedSync(ctx, next);
  return { success: true, userContext: saved.userContext, cloudSync, config: saved } as const;
}

async function saveCleanupRules(ctx: IpcHandlerContext, form: CleanupRulesForm) {
  const live = ctx.getConfig();
  const { editedFrom = live.cleanupRules, ...rules } = form;
  const edited = normalizeCleanupRules({
    ...live.cleanupRules,
    ...rules,
    otherInstructions: rules.otherInstructions,
    vocabularyHints: normalizeVocabularyHints(rules.vocabularyHints),
  });
  // A word that came from another computer on the way here was not taken out by this user.
  const next = {
    ...live,
    cleanupRules: mergeEditedTree(editedFrom, edited, live.cleanupRules),
  };
  const { saved } = await persistConfigWithSharedSync(ctx, next, { redo: "rewrite" });
  return {
    success: true,
    rules: saved.cleanupRules,
    vocabularyHints: saved.cleanupRules.vocabularyHints,
    config: saved,
  } as const;
}

/** Lays the form over the live settings; the normaliser then reads each choice. */
function withTranscriptionSettings(live: AppConfig, form: Record<string, unknown>): AppConfig {
  const mode = form.mode === "local" ? "local" : "cloud";
  const startMode = form.improveWritingStartMode;
  const { transcriptionLanguage, transcriptionLanguageHints } = form;
  const givesLanguage =
    typeof transcriptionLanguage === "string" && transcriptionLanguage.trim() !== "";
  const { improveWriting, transcription } = live.modes.transcription;
  const keepsLanguage = mode === "local" && !givesLanguage;
  return normalizeConfig(
    simplemerge(live as unknown, {
      routing: { transcription: { mode } },
      localTranscription: { model: fieldsOf(form.localTranscription).model },
      localCleanup: { model: fieldsOf(form.localCleanup).model ?? null },
      app: {
        overlay: {
          liveTranscriptPreviewMode: form.liveTranscriptPreviewMode ?? null,
          liveTranscriptPreviewWidth: form.liveTranscriptPreviewWidth ?? null,
        },
      },
      modes: {
        transcription: {
          improveWriting: {
            startMode: startMode ?? null,
            lastSelection: startMode === "remember" ? improveWriting.lastSelection : null,
          },
          transcription: keepsLanguage
            ? {}
            : {
                language: givesLanguage ? transcriptionLanguage : transcription.language,
                languageHints: transcriptionLanguageHints,
              },
        },
      },
    }),
  );
}

async function saveTranscriptionSettings(ctx: IpcHandlerContext, form: Record<string, unknown>) {
  if (form.mode !== "local" && !hasEntitlement(ctx, "cloudAccess")) return denyFeature();
  const next = withTranscriptionSettings(ctx.getConfig(), form);
  const { saved } = await persistConfigWithSharedSync(ctx, next, { redo: "rewrite" });
  ctx.scheduleLocalModelWarmup?.({ config: saved, reason: "dictation-settings-saved" });
  const { routing, localTranscription, localCleanup, modes, app } = saved;
  return {
    success: true,
    routing,
    localTranscription,
    localCleanup,
    modes,
    app,
    config: saved,
  } as const;
}

function saveHotkeys(ctx: IpcHandlerContext, input: Partial<HotkeySettings>) {
  const verdict = validateHotkeySettings(input);
  if (!verdict.valid) {
    const { message, code, field = "" } = verdict;
    return { success: false, error: message, errorCode: code, field } as const;
  }
  const saved = persistLocalConfig(
    ctx,
    simplemerge(ctx.getConfig(), { app: { ...verdict.settings } }),
  );
  const { baseAssistantHotkey, dictationLatchKey, copilotLatchKey } = saved.app;
  return {
    success: true,
    baseAssistantHotkey,
    dictationLatchKey,
    copilotLatchKey,
    config: saved,
  } as const;
}

let stopWatchingPage = () => {};

/** A page that goes in the middle of it would leave every hotkey dead. */
function setHotkeyCapture(page: WebContents, active: boolean): OperationResult {
  stopWatchingPage();
  if (active) {
    stopWatchingPage = whenPageLeaves(page, () => registerHotkey.setCaptureMode(false));
  }
  return registerHotkey.setCaptureMode(active)
    ? { success: true }
    : { success: false, error: "The hotkey listener is not ready for capture." };
}

async function resetSettings(ctx: IpcHandlerContext, reset: DeepPartial<AppConfig>) {
  const next = simplemerge(ctx.getConfig(), reset);
  const options = { redo: "rewrite", reset } as const;
  const { saved, cloudSync } = await persistConfigWithSharedSync(ctx, next, options);
  return { success: true, config: saved, cloudSync } as const;
}

export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  const forPreferences = <Reply>(save: () => Reply | Promise<Reply>, denial?: string) =>
    answer<Reply | OperationFailure>(() =>
      hasEntitlement(ctx, "preferencesAccess") ? save() : denyFeature(denial),
    );

  registry.handle("get-config", () => ctx.getConfig());
  registry.handle("get-runtime-policy", () => ctx.getRuntimePolicy());
  registry.handle("hotkeys-capture-mode", (page, active) => {
    // Whoever has signed out meanwhile must still be able to end it.
    if (active && !hasEntitlement(ctx, "preferencesAccess")) return denyFeature();
    return setHotkeyCapture(page.sender, active);
  });
  registry.handle("save-user-context", (_sender, profile) =>
    forPreferences(() => saveUserContext(ctx, profile), SIGN_IN_FOR_CONTEXT),
  );
  registry.handle("get-cleanup-rules", () => ctx.getConfig().cleanupRules);
  registry.handle("save-config", (_sender, patch) =>
    forPreferences(() => saveConfigPatch(ctx, patch)),
  );
  registry.handle("reset-settings-section", (_sender, section: SettingsSectionId) =>
    forPreferences(() => resetSettings(ctx, buildSectionResetPatch(section))),
  );
  registry.handle("reset-all-settings", () =>
    forPreferences(() => resetSettings(ctx, buildAllSettingsResetPatch())),
  );
  registry.handle("save-hotkeys", (_sender, input) =>
    forPreferences(() => saveHotkeys(ctx, input)),
  );
  registry.handle("save-cleanup-rules", (_sender, rules) =>
    forPreferences(() => saveCleanupRules(ctx, rules)),
  );
  registry.handle("save-audio-transcription-settings", (_sender, form) =>
    answer(() =>
      getAuthState(ctx).isAuthenticated ? saveTranscriptionSettings(ctx, form) : denyFeature(),
    ),
  );
}
