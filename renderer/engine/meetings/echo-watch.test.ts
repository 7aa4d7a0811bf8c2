import { expect, test } from "vitest";
import { speak } from "../../../dev/cloud/spoken.ts";
import { createEchoWatch } from "./echo-watch.ts";
import { StreamingMeetingAec } from "./streaming-meeting-aec.ts";

const FRAME = 1600;
const THEIRS =
  "good morning everybody the report is ready and the summary comes tomorrow we should look at the numbers of the last quarter ";
const OURS =
  "well i think that we need more time for the printer because nobody has called the people in the other office yet ";

function say(text: string, voice: "slt" | "rms", gain: number): Float32Array {
  const samples = new Int16Array(speak(text.repeat(6), voice).pcm.slice().buffer);
  return Float32Array.from(samples, (sample) => (gain * sample) / 32768);
}

const others = say(THEIRS, "slt", 1);
const user = say(OURS, "rms", 0.4);

/** `echoGain` is what the microphone hears of the computer, `delay` samples later. */
function countWarnings(echoGain: number, delay: number): number {
  const canceller = new StreamingMeetingAec();
  const hearsEcho = createEchoWatch();
  const mic = others.map((_, i) => (user[i] ?? 0) + echoGain * (others[i - delay] ?? 0));
  let warnings = 0;
  for (let start = 0; start < others.length; start += FRAME) {
    const [ours, theirs] = [mic, others].map((side) => side.subarray(start, start + FRAME));
    const { diagnostics } = canceller.processFrame(ours ?? null, theirs ?? null);
    if (hearsEcho(diagnostics.fallbackFrames)) warnings += 1;
  }
  return warnings;
}

test.each([
  { ears: "headphones, with both sides speaking at once", gain: 0, delay: 0, warnings: 0 },
  { ears: "an echo that is taken out", gain: 0.3, delay: 480, warnings: 0 },
  { ears: "an echo too faint to be found", gain: 0.05, delay: 480, warnings: 1 },
])("$ears: $warnings warnings", ({ gain, delay, warnings }) => {
  expect(countWarnings(gain, delay)).toBe(warnings);
});
