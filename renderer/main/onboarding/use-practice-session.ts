import { useEffect, useState } from "react";
import type { OnboardingPracticeFeature } from "../../../src/shared/engine/engine-commands.ts";
import type { VoiceSessionTask } from "../../../src/shared/engine/voice-types.ts";
import { useDictationSnapshotStore } from "../state/dictation-snapshot-store.ts";
import { useWalkthroughStore, walkthrough } from "./walkthrough-store.ts";

const TASKS: Record<OnboardingPracticeFeature, readonly VoiceSessionTask[]> = {
  dictation: ["transcription", "dictation"],
  copilot: ["copilot"],
};

const FAILED_MESSAGE = "That attempt did not finish. Please try again.";
const EMPTY_MESSAGE = "No text was returned. Please try again.";

const NO_SESSION = { id: "", textBefore: "" };

/** Follows what the user says on a practice step into the step's field. */
export function usePracticeSession(feature: OnboardingPracticeFeature) {
  const { active, terminal } = useDictationSnapshotStore((store) => store.voiceSessionSnapshot);
  const isRecording = useDictationSnapshotStore(({ dictationSnapshot }) =>
    dictationSnapshot.statusState.startsWith("recording"),
  );
  const { text, hasResult } = useWalkthroughStore((store) => store[feature]);
  const [error, setError] = useState("");
  /** A result counts only when its session was seen to run here; the last one stays in the state. */
  const [session, setSession] = useState(NO_SESSION);
  const seenId = active && TASKS[feature].includes(active.task) ? active.sessionId : "";

  // biome-ignore lint/correctness/useExhaustiveDependencies: the text as it is when speaking begins
  useEffect(() => {
    if (!seenId) return;
    setSession({ id: seenId, textBefore: text });
    setError("");
  }, [seenId]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each result is taken once
  useEffect(() => {
    if (!terminal || terminal.sessionId !== session.id) return;
    setSession(NO_SESSION);
    if (terminal.status === "error") return setError(terminal.errorMessage || FAILED_MESSAGE);
    if (terminal.status !== "success") return;
    const output = terminal.outputText.trim();
    if (!output) return setError(EMPTY_MESSAGE);
    walkthrough.practise(feature, { text: output, hasResult: true });
    if (output !== session.textBefore) walkthrough.markDone(feature);
  }, [terminal]);

  const setText = (typed: string) => walkthrough.practise(feature, { text: typed });
  const isListening = isRecording && seenId !== "" && seenId === session.id;
  return { text, setText, error, hasResult, isListening };
}
