import { appSection } from "./sections/app-section.ts";
import { cleanupSection } from "./sections/cleanup-section.ts";
import { copilotSection } from "./sections/copilot-section.ts";
import { hotkeysSection } from "./sections/hotkeys-section.ts";
import { meetingSection } from "./sections/meeting-section.ts";
import { outputSection } from "./sections/output-section.ts";
import { privacySection } from "./sections/privacy-section.ts";
import { profileSection } from "./sections/profile-section.ts";
import { transcriptionSection } from "./sections/transcription-section.ts";

/** Every page whose changes wait for "Save". */
export const SETTINGS_SECTIONS = {
  profile: profileSection,
  cleanup: cleanupSection,
  output: outputSection,
  transcription: transcriptionSection,
  copilot: copilotSection,
  meeting: meetingSection,
  hotkeys: hotkeysSection,
  privacy: privacySection,
  app: appSection,
};
