// How much of the computer's sound the meeting recorder takes out of the microphone:
//   node_modules/.bin/node script/bench-echo.ts
// Echo removed: while only the computer speaks. Both speak: how far the user's voice stands above
// everything else, in the microphone as it is and in what the recorder makes of it.

import { speak } from "../dev/cloud/spoken.ts";
import { StreamingMeetingAec } from "../renderer/engine/meetings/streaming-meeting-aec.ts";

const RATE = 16_000;
const FRAME = 1600;
const FLIGHT_SAMPLES = 30 * (RATE / 1000);
/** The microphone stands nearer to the user than to the loudspeaker. */
const LOUDSPEAKER_GAIN = 0.4;
/** By then the delay is found and the room learnt. */
const SETTLED_FROM = 10 * RATE;

const THEIR_WORDS = `Good morning, and thank you for coming on such short notice. The report on the
  new harbour is ready, and I have read it twice. The builders want another month, since the winter
  was hard and the steel came late. I think we should give it to them, and tell the newspapers before
  they ask. The second question is about money, as always. We have spent a little more than planned,
  mostly on the bridge, and the bank would like to know why. Robert has prepared a page with numbers.`;
const OUR_WORDS = `I see it differently. The steel was not late at all, we ordered it late, and that is
  a thing we should say. Let me read the page first, and then write to the bank myself this evening.`;

const voice = (text: string, name: "slt" | "rms"): Float32Array =>
  Float32Array.from(new Int16Array(speak(text, name).pcm.slice().buffer), (value) => value / 32768);

/** Always the same noise, so that two runs can be compared. */
function createNoise(): () => number {
  let state = 1;
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return state / 2 ** 30 - 1;
  };
}

/** The direct sound, and a room that is as loud and dies away within the given time. */
function createRoom(decaySeconds: number): Float32Array {
  const noise = createNoise();
  const tail = Float32Array.from({ length: decaySeconds * RATE }, (_, i) =>
    i < 32 ? 0 : noise() * 10 ** ((-3 * i) / (decaySeconds * RATE)),
  );
  const loudness = Math.sqrt(powerOf(tail));
  const room = tail.map((value) => value / loudness);
  room[0] = 1;
  return room;
}

const powerOf = (samples: Float32Array) => samples.reduce((sum, value) => sum + value ** 2, 0);
const decibels = (signal: Float32Array, rest: Float32Array) =>
  10 * Math.log10(powerOf(signal) / powerOf(rest));
const minus = (a: Float32Array, b: Float32Array) => a.map((value, i) => value - (b[i] ?? 0));

function hearThroughRoom(played: Float32Array, room: Float32Array): Float32Array {
  const heard = new Float32Array(played.length);
  for (let k = 0; k < room.length; k += 1) {
    const share = LOUDSPEAKER_GAIN * (room[k] ?? 0);
    if (share === 0) continue;
    const delay = FLIGHT_SAMPLES + k;
    for (let i = delay; i < heard.length; i += 1) {
      heard[i] = (heard[i] ?? 0) + share * (played[i - delay] ?? 0);
    }
  }
  return heard;
}

function cancel(microphone: Float32Array, played: Float32Array): Float32Array {
  const canceller = new StreamingMeetingAec();
  const cleaned = new Float32Array(microphone.length);
  for (let start = 0; start + FRAME <= microphone.length; start += FRAME) {
    const part = (samples: Float32Array) => samples.subarray(start, start + FRAME);
    cleaned.set(canceller.processFrame(part(microphone), part(played)).cleanedMic, start);
  }
  return cleaned;
}

const theirs = voice(THEIR_WORDS, "slt");
const played = theirs.subarray(0, theirs.length - (theirs.length % FRAME));
const ours = new Float32Array(played.length);
ours.set(voice(OUR_WORDS, "rms").subarray(0, played.length - SETTLED_FROM), SETTLED_FROM);
const speakers = {
  clean: played,
  clipping: played.map((value) => Math.max(-0.15, Math.min(0.15, value))),
};

const rows: object[] = [];
for (const decaySeconds of [0.2, 0.4]) {
  for (const [speaker, sound] of Object.entries(speakers)) {
    const echo = hearThroughRoom(sound, createRoom(decaySeconds));
    const settled = (samples: Float32Array) => samples.subarray(SETTLED_FROM);
    const both = echo.map((value, i) => value + (ours[i] ?? 0));
    const voiceOver = (samples: Float32Array) =>
      decibels(settled(ours), settled(minus(samples, ours)));
    rows.push({
      room: `${decaySeconds} s`,
      speaker,
      "echo removed dB": decibels(settled(echo), settled(cancel(echo, played))).toFixed(1),
      "both speak, microphone dB": voiceOver(both).toFixed(1),
      "both speak, cleaned dB": voiceOver(cancel(both, played)).toFixed(1),
    });
  }
}
console.table(rows);
