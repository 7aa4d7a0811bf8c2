import { create } from "zustand";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import {
  planVoiceStart,
  type VoiceCapabilitySnapshot,
  type VoiceStartPlan,
} from "../../../src/shared/voice-capability/voice-start.ts";
import { reportDictationErrorToEngine, reportMendedMeeting } from "./voice-commands.ts";

interface VoiceCapabilityStore {
  /** None until it is known, and when it can't be read. */
  snapshot: VoiceCapabilitySnapshot | null;
  isRefreshing: boolean;
}

/** What the account, the settings and this computer allow. */
export const useVoiceCapabilityStore = create<VoiceCapabilityStore>(() => ({
  snapshot: null,
  isRefreshing: false,
}));

export async function refreshVoiceCapability(): Promise<void> {
  const { setState } = useVoiceCapabilityStore;
  setState({ isRefreshing: true });
  try {
    setState({ snapshot: await bridge().getVoiceCapability() });
  } catch (error) {
    console.warn("Failed to refresh voice capability:", errorMessage(error));
    setState({ snapshot: null });
  }
  setState({ isRefreshing: false });
}

/** Whoever has done what an error asks for would still read it, as if it hadn't helped. */
function takeBackErrors(before: VoiceCapabilitySnapshot, now: VoiceCapabilitySnapshot): void {
  const isMended = (what: "transcription" | "meeting") =>
    before.routes[what] !== now.routes[what] ||
    (before.models[what] !== "ready" && now.models[what] === "ready");
  if (isMended("transcription")) reportDictationErrorToEngine("");
  if (isMended("meeting")) reportMendedMeeting();
}

/** For the page's whole life. */
export function followVoiceCapability(): void {
  bridge().onVoiceCapabilityState((snapshot) => {
    const before = useVoiceCapabilityStore.getState().snapshot;
    useVoiceCapabilityStore.setState({ snapshot });
    if (before) takeBackErrors(before, snapshot);
  });
  void refreshVoiceCapability();
}

/** As the engine decides it: no words go to a cloud that was not chosen, or may not be used. */
export const isHeardHere = ({ routes, auth }: VoiceCapabilitySnapshot): boolean =>
  routes.transcription === "local" || !auth.cloudAccess;

/** What a press of the dictation's hotkey would come to. */
export function planDictation(
  snapshot: VoiceCapabilitySnapshot,
  intent: "transcribe" | "rewrite",
): VoiceStartPlan {
  const transcription = isHeardHere(snapshot) ? "local" : "cloud";
  return planVoiceStart(
    { ...snapshot, routes: { ...snapshot.routes, transcription } },
    { feature: "dictation", intent, presentation: "paste-only", routePolicy: "configured" },
  );
}
