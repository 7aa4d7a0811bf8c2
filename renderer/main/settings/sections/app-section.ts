import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import {
  createOverlaySizeForScale,
  getOverlayScaleForSize,
  normalizeOverlaySize,
} from "../../../../src/shared/overlay/overlay-geometry.ts";
import type { AppConfig } from "../../../../src/shared/settings/app-config.ts";
import { applyThemeToDocument } from "../apply-theme.ts";
import type { SettingsSection } from "../settings-section.ts";

/** The tenth that gives this size, in whole pixels: whoever chose 120 % would find 122 %. */
function readSizeScale(size: AppConfig["app"]["overlay"]["size"]): number {
  const scale = getOverlayScaleForSize(size);
  const tenth = Math.round(scale * 10) / 10;
  return normalizeOverlaySize(createOverlaySizeForScale(tenth)).width === size.width
    ? tenth
    : scale;
}

function project({ app }: AppConfig) {
  const { overlay, audioCues, microphone, startup } = app;
  return {
    theme: app.appearance.theme,
    // Texts, so that a slider's 0.50 equals a stored 0.5.
    overlayOpacity: String(overlay.opacity),
    overlaySizeScale: readSizeScale(overlay.size).toFixed(2),
    overlayExcludeCapture: overlay.excludeFromCapture,
    overlayIdleQuickLineEnabled: overlay.idleQuickLineEnabled,
    overlayIdleQuickLineSnoozedUntilMs: overlay.idleQuickLineSnoozedUntilMs,
    overlayPositionMode: overlay.positionMode,
    playStartSound: audioCues.start,
    playStopSound: audioCues.stop,
    muteSystemAudioOnHotkeyRecording: app.muteSystemAudioOnHotkeyRecording,
    microphonePermissionMode: microphone.permissionMode,
    microphoneInputDeviceId: microphone.inputDeviceId,
    launchAtLogin: startup.launchAtLogin,
    startMinimized: startup.startMinimized,
    onboardingFullscreenEnabled: app.window.onboardingFullscreenEnabled,
  };
}

export type AppSettingsDraft = ReturnType<typeof project>;

export const appSection: SettingsSection<AppSettingsDraft> = {
  project,
  normalize: (draft) => ({
    ...draft,
    // Texts, so that a slider's 0.50 equals a stored 0.5.
    overlayOpacity: String(Number(draft.overlayOpacity) || 1),
    overlaySizeScale: (Number(draft.overlaySizeScale) || 1).toFixed(2),
  }),
  save(draft, config) {
    // A pill that was resized by hand keeps its size to the pixel until another scale is chosen.
    const resized = draft.overlaySizeScale !== project(config).overlaySizeScale;
    return bridge().saveConfig({
      app: {
        appearance: { theme: draft.theme },
        overlay: {
          opacity: Number(draft.overlayOpacity),
          ...(resized ? { size: createOverlaySizeForScale(draft.overlaySizeScale) } : {}),
          excludeFromCapture: draft.overlayExcludeCapture,
          idleQuickLineEnabled: draft.overlayIdleQuickLineEnabled,
          idleQuickLineSnoozedUntilMs: draft.overlayIdleQuickLineSnoozedUntilMs,
          positionMode: draft.overlayPositionMode,
        },
        audioCues: { start: draft.playStartSound, stop: draft.playStopSound },
        muteSystemAudioOnHotkeyRecording: draft.muteSystemAudioOnHotkeyRecording,
        microphone: {
          permissionMode: draft.microphonePermissionMode,
          inputDeviceId: draft.microphoneInputDeviceId,
        },
        startup: { launchAtLogin: draft.launchAtLogin, startMinimized: draft.startMinimized },
        window: { onboardingFullscreenEnabled: draft.onboardingFullscreenEnabled },
      },
    });
  },
  onShown: ({ theme }) => applyThemeToDocument(theme),
};
