import { app, ipcMain } from "electron";
import { STARTUP_RENDERER_MILESTONES } from "../../shared/ipc/startup-milestones.ts";
import * as auth from "../account/auth-handlers.ts";
import * as links from "../account/link-handlers.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import * as appUpdate from "../cloud/app-update-handlers.ts";
import * as cloudProxy from "../cloud/cloud-proxy-handlers.ts";
import * as executionGateway from "../cloud/execution-gateway.ts";
import { registerRealtimeSocketHost } from "../cloud/realtime-socket-host.ts";
import * as copilot from "../copilot/copilot-handlers.ts";
import * as desktopCapture from "../copilot/desktop-capture.ts";
import * as history from "../history/history-handlers.ts";
import { configureHotkeyEventBridge } from "../hotkeys/hotkey-event-bridge.ts";
import { registerHotkeyLatchStateReset } from "../hotkeys/hotkey-latch-state-reset.ts";
import { registerHotkey } from "../hotkeys/hotkeys.ts";
import { createIpcRegistry, type IpcRegistry } from "../ipc/registry.ts";
import * as cloudMeeting from "../meetings/cloud-meeting-handlers.ts";
import * as meetingSettings from "../meetings/meeting-settings-handlers.ts";
import * as savedMeetings from "../meetings/saved-meeting-handlers.ts";
import * as meetingTranscript from "../meetings/transcript-relay.ts";
import * as localSpeech from "../models/local-speech-handlers.ts";
import * as localModels from "../models/model-handlers.ts";
import * as ducking from "../native/ducking-handlers.ts";
import * as permissions from "../native/platform-permissions.ts";
import { systemAudioDucking } from "../native/system-audio-ducking.ts";
import { indicatorChanged } from "../overlay/overlay-indicator.ts";
import * as overlay from "../overlay-controls/overlay-handlers.ts";
import * as settings from "../settings/settings-handlers.ts";
import { onPageLost } from "../surfaces/page-presence.ts";
import { rendererDistDir } from "../surfaces/renderer-page-loader.ts";
import { getRendererWindows } from "../surfaces/window-state.ts";
import { preparePaste } from "../text-delivery/prepare-paste.ts";
import * as textDelivery from "../text-delivery/text-delivery-handlers.ts";
import * as voiceCapability from "../voice-capability/capability-handlers.ts";
import { setMainWindowOnboardingMode } from "../windows/main-window-onboarding.ts";
import { tellOfDeadHotkeys } from "./hotkey-notices.ts";

const HANDLER_MODULES = [
  auth,
  settings,
  cloudProxy,
  desktopCapture,
  history,
  cloudMeeting,
  meetingSettings,
  savedMeetings,
  meetingTranscript,
  overlay,
  copilot,
  textDelivery,
  ducking,
  permissions,
  links,
  voiceCapability,
  executionGateway,
  localModels,
  localSpeech,
  appUpdate,
];

export function createRegistry(): IpcRegistry {
  return createIpcRegistry({
    ipcMain,
    getRendererWindows,
    isPackaged: app.isPackaged,
    rendererDistDir: rendererDistDir(),
  });
}

function connectHotkeys(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  const { onStartupHotkey, onHotkeyReady, onHotkeyNotReady } = ctx;
  configureHotkeyEventBridge({
    onStartupHotkey,
    onHotkeyReady,
    onHotkeyNotReady,
    onRecordingToEnd: preparePaste,
    onHotkeysDead: tellOfDeadHotkeys,
  });
  registerHotkeyLatchStateReset({ registry, registerHotkey });
  indicatorChanged.subscribe(registerHotkey.handleIndicatorState);
  onPageLost("engine", () => {
    // Otherwise the next hold would be taken for the stop of a recording that is gone.
    registerHotkey.clearLatchedState("engine-reset");
    // The page that lowered other applications' volume is gone and cannot raise it again.
    void systemAudioDucking.reset();
  });
}

function listenToMainPage(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.on("analytics-track", (_sender, name, properties = {}) =>
    ctx.trackRendererEvent(name, properties),
  );
  registry.handle("main-window-set-onboarding-mode", (_sender, enabled) =>
    setMainWindowOnboardingMode(enabled === true),
  );
  registry.on("main-renderer-mounted", () => ctx.onMainRendererMounted());
  registry.on("startup-renderer-milestone", (_sender, { stage, rendererElapsedMs }) => {
    if (!(STARTUP_RENDERER_MILESTONES as readonly unknown[]).includes(stage)) return;
    const isTime = Number.isFinite(rendererElapsedMs) && rendererElapsedMs >= 0;
    const details = isTime ? { rendererElapsedMs: Math.round(rendererElapsedMs) } : {};
    ctx.onRendererStartupMilestone(stage, details);
  });
}

/** Installs everything that pages may ask of the controller, before any page exists. */
export function setupIpcHandlers(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  for (const module of HANDLER_MODULES) module.register(ctx, registry);
  connectHotkeys(ctx, registry);
  registerRealtimeSocketHost({
    registry,
    getCloudBaseUrl: () => ctx.getRuntimePolicy().cloud.baseUrl,
  });
  listenToMainPage(ctx, registry);
}
