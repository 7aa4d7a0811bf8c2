import { expect, it } from "vitest";
import { isIndicatorStateRequest } from "../../../src/shared/ipc/validators.ts";
import { buildVoiceRecordingIndicatorPayload } from "./indicator-payloads.ts";

it.each(["transcription", "copilot"])(
  "shows a %s whose application has a huge icon",
  (modeName) => {
    const letter = { label: "Editor", letter: "E", loading: false };
    const appBadge = { ...letter, iconDataUrl: `data:image/png;base64,${"A".repeat(65_536)}` };
    const state = buildVoiceRecordingIndicatorPayload({
      modeName,
      appBadge,
      copilotOptions: { appBadge },
    });
    expect(isIndicatorStateRequest([state])).toBe(true);
    expect(state.overlay.appBadge).toMatchObject(letter);
  },
);
