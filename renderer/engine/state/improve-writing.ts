import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import {
  getEffectiveOverlayImproveWritingEnabled,
  getImproveWritingPreferencesFromConfig,
} from "../../../src/shared/settings/improve-writing.ts";
import { state } from "./runtime-state.ts";

/** In memory only: the controller writes the file when it is told the new flag. */
function rememberImproveWritingSelectionInRuntimeConfig(enabled: boolean): void {
  const { config } = state;
  if (!config || getImproveWritingPreferencesFromConfig(config).startMode !== "remember") return;
  const { transcription } = config.modes;
  state.config = {
    ...config,
    modes: {
      ...config.modes,
      transcription: {
        ...transcription,
        improveWriting: {
          ...transcription.improveWriting,
          lastSelection: enabled,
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

/** What was switched while somebody spoke was meant for that recording only. */
export function resetImproveWriting(): void {
  applyImproveWriting(getEffectiveOverlayImproveWritingEnabled(state.config ?? undefined));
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
