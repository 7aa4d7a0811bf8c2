import { expect, test } from "vitest";
import { speak } from "../../../dev/cloud/spoken.ts";
import { createEchoWatch } from "./echo-watch.ts";
import type { MeetingPcmFrame } from "./meeting-pcm-recorder.ts";
import { StreamingMeetingAec } from "./streaming-meeting-aec.ts";

const FRAME = 1600;
const THEIRS =
  "good morning everybody the report is ready and the summary comes tomorrow we should look at the numbers of the last quarter ";
const OURS =
  "well i think that we need more time for the printer because nobody has called the people in the other office yet ";

type Voice = "slt" | "rms";

function say(text: string, voice: Voice): Float32Array {
  const samples = new Int16Array(speak(text.repeat(4), voice).pcm.slice().buffer);
  return Float32Array.from(samples, (sample) => sample / 32768);
}

/** Spoken once for all: on a busy machine that takes much longer than to listen. */
const OTHERS = { slt: say(THEIRS, "slt"), rms: say(THEIRS, "rms") };
const USERS = { slt: say(OURS, "slt"), rms: say(OURS, "rms") };

const toPcm = (samples: Float32Array) =>
  new Uint8Array(Int16Array.from(samples, (sample) => 32767 * sample).buffer);

/** `echo` is how loud, and how many samples later, the microphone hears the computer. */
function countWarnings(voices: [others: Voice, user: Voice], userGain: number, echo: number[]) {
  const [gain = 0, delay = 0] = echo;
  const others = OTHERS[voices[0]];
  const user = USERS[voices[1]];
  const mic = others.map((_, i) => userGain * (user[i] ?? 0) + gain * (others[i - delay] ?? 0));
  const canceller = new StreamingMeetingAec();
  const hearsEcho = createEchoWatch();
  let warnings = 0;
  for (let start = 0; start < others.length; start += FRAME) {
    const theirs = others.subarray(start, start + FRAME);
    const heard = canceller.processFrame(mic.subarray(start, start + FRAME), theirs);
    const { cleanedMic, diagnostics } = heard;
    const frame = { cleanedMic: toPcm(cleanedMic), system: toPcm(theirs), diagnostics };
    if (hearsEcho(frame as MeetingPcmFrame)) warnings += 1;
  }
  return warnings;
}

test.each<[string, [Voice, Voice], number, number[], number]>([
  ["headphones", ["slt", "rms"], 0, [], 0],
  ["headphones, and both speak at once", ["slt", "rms"], 0.4, [], 0],
  ["headphones, and both have the same voice", ["slt", "slt"], 0.4, [], 0],
  ["an echo that is taken out", ["slt", "rms"], 0, [0.3, 480], 0],
  ["a late echo of a high voice", ["slt", "rms"], 0, [0.3, 5600], 1],
  ["a late echo of a low voice, and the user speaks too", ["rms", "slt"], 0.1, [0.3, 5600], 1],
])("%s", (_what, voices, userGain, echo, warnings) => {
  expect(countWarnings(voices, userGain, echo)).toBe(warnings);
});
