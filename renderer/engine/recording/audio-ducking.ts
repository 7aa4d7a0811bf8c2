import { createSystemAudioDuckingController } from "./system-audio-ducking-controller.ts";

/** Other applications are lowered once, whichever recording asked for it. */
export const recordingAudioDucking = createSystemAudioDuckingController();
