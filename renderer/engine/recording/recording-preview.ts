import {
  createLiveTranscriptPreviewPublisher,
  type LiveTranscriptPreviewPublisher,
} from "../audio/live-transcript-preview.ts";
import { publishOverlayState } from "../pill/overlay-publication.ts";
import { isCurrent } from "../state/runtime-state.ts";
import type { VoiceRecording } from "../state/voice-recording.ts";

/** The words so far, for the overlay and as a last resort for the transcript. */
export function createRecordingPreview(recording: VoiceRecording): LiveTranscriptPreviewPublisher {
  return createLiveTranscriptPreviewPublisher((text, { final }) => {
    recording.liveTranscriptPreview = text;
    recording.liveTranscriptPreviewFinal = final;
    if (isCurrent(recording)) publishOverlayState();
  });
}
