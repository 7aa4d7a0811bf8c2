import type { OverlayConfig } from "../overlay/overlay-config.ts";
import type { ImproveWritingStartMode, ProcessingRoute } from "./app-config.ts";

/** What the Dictation Mode page saves in one go; the controller checks every field. */
export type TranscriptionSettingsForm = {
  mode: ProcessingRoute;
  improveWritingStartMode?: ImproveWritingStartMode;
  transcriptionLanguage?: string;
  transcriptionLanguageHints?: string[];
  localTranscription?: { model: string };
  localCleanup?: { model: string };
  liveTranscriptPreviewMode?: OverlayConfig["liveTranscriptPreviewMode"];
  liveTranscriptPreviewWidth?: OverlayConfig["liveTranscriptPreviewWidth"];
};
