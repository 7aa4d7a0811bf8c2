import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { ImproveWritingPreferences } from "../../../src/shared/settings/app-config.ts";
import { state } from "./runtime-state.ts";

function getImproveWritingPreferencesFromRuntimeConfig(): ImproveWritingPreferences {
  const stored = state.config?.modes?.transcription?.improveWriting;
  const startMode = stored?.startMode;
  return {
    startMode: startMode === "raw" || startMode === "remember" ? startMode : "rewrite",
    lastSelection: typeof stored?.lastSelection === "boolean" ? stored.lastSelection : null,
  };
}

/** Whether a new recording is rewritten. */
export function getEffectiveImproveWritingFromRuntimeConfig(): boolean {
  const { startMode, lastSelection } = getImproveWritingPreferencesFromRuntimeConfig();
  if (startMode === "remember" && lastSelection !== null) return lastSelection;
  return startMode !== "raw";
}

/** In memory only: the controller writes the file when it is told the new flag. */
function rememberImproveWritingSelectionInRuntimeConfig(enabled: boolean): void {
  const config = state.config;
  if (!config || getImproveWritingPreferencesFromRuntimeConfig().startMode !== "remember") return;
  const { transcription } = config.modes;
  state.config = {
    ...config,
    modes: {
      ...config.modes,
      transcription: {
        ...transcription,
        improveWriting: {
          ...transcription.improveWriting,
          startMode: "remember",
          lastSelection: Boolean(enabled),
        },
      },
    },
  };
}

/** The engine's flag, the remembered choice and the controller's flag, kept in step. */
export function applyImproveWriting(enabled: boolean): void {
  state.overlayImproveWritingEnabled = enabled;
  rememberImproveWritingSelectionInRuntimeConfig(enabled);
  bridge().setOverlayTranscriptionImproveEnabled?.(enabled);
}

/** The controller's flag, which is also off while no rewrite is possible. */
export async function readControllerImproveWriting(options?: {
  forNewRun: true;
}): Promise<boolean> {
  try {
    const { getOverlayTranscriptionImproveEnabled } = bridge();
    return Boolean(
      await (options
        ? getOverlayTranscriptionImproveEnabled(options)
        : getOverlayTranscriptionImproveEnabled()),
    );
  } catch {
    return false;
  }
}
