/*
 * Recognises the sound of one connection and sends each phrase back as tokens marked with a
 * speaker. Every binary chunk goes both to the speaker ear, which stores it, and to the
 * recogniser; when a phrase is reported, its word times pick the matching bytes out of the stored
 * sound, and their pitch decides the label. Word times must therefore count in seconds from the
 * connection's first byte.
 */
import type { WebSocket } from "ws";
import type { MeetingSpeechMessage } from "../../src/shared/cloud/meeting-protocol.ts";
import { startTimedRecogniser, type TimedWord } from "./timed-words.ts";
import { medianPitch } from "./voice-pitch.ts";

/**
 * 16,000 samples a second of two bytes each.
 */
const BYTES_PER_SECOND = 32_000;
/** Parts most men's voices from most women's. */
const VOICES_PART_AT_HZ = 150;

/** The sound since the last phrase, from which its speaker is told by the pitch of the voice. */
function createSpeakerEar() {
  let sound = Buffer.alloc(0);
  let firstByte = 0;
  const chunks: Buffer[] = [];
  // firstByte is where sound begins in the whole stream: with 32,000 bytes dropped, 1.5 seconds is
  // byte 48,000 of the stream and 16,000 of sound. Rounding to samples before doubling keeps the
  // position even, so no sample is split.
  const byteAt = (seconds: number) => 2 * Math.round((seconds * BYTES_PER_SECOND) / 2) - firstByte;
  return {
    hear: (chunk: Buffer) => void chunks.push(chunk),
    speakerOf(words: TimedWord[]): string {
      sound = Buffer.concat([sound, ...chunks.splice(0)]);
      const end = byteAt(words.at(-1)?.end ?? 0);
      // The copy has a buffer of its own that starts with the phrase; a mere view would share the
      // buffer of sound, and offset 0 below would read other bytes.
      const phrase = new Uint8Array(sound.subarray(byteAt(words[0]?.start ?? 0), end));
      sound = sound.subarray(end);
      firstByte += end;
      const pitch = medianPitch(new Int16Array(phrase.buffer, 0, phrase.length >> 1));
      return pitch !== null && pitch < VOICES_PART_AT_HZ ? "low voice" : "high voice";
    },
  };
}

/** One side of a meeting: 16 kHz PCM16 in, each phrase out after its pause. */
export function serveSpeechSocket(
  socket: WebSocket,
  { onSound, endsSilently }: { onSound: (bytes: number) => void; endsSilently: () => boolean },
): void {
  const ear = createSpeakerEar();
  const say = (message: MeetingSpeechMessage) => {
    if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(message));
  };
  const recogniser = startTimedRecogniser((words) => {
    const speaker = ear.speakerOf(words);
    const tokens = words.map(({ text, start, end, confidence }) => ({
      text: ` ${text}`,
      start_ms: start * 1000,
      end_ms: end * 1000,
      confidence,
      language: "en",
      speaker,
      is_final: true,
    }));
    say({ tokens });
  });
  socket.on("message", async (data: Buffer, isBinary) => {
    if (isBinary) {
      onSound(data.byteLength);
      // Stored first, so that a phrase reported from this chunk finds its sound.
      ear.hear(data);
      recogniser.write(data);
    } else if (data.byteLength === 0 && !endsSilently()) {
      await recogniser.finish();
      say({ tokens: [], finished: true });
    }
  });
  socket.on("close", recogniser.cancel);
}
