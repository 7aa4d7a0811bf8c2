/*
 * Makes a WAV file of a sine tone in a page, has it encoded there, and decodes the result to
 * report its type, length and closing loudness. Null means that one of the two encoders gave
 * nothing.
 */
import { encodeOggOpusInPage } from "../renderer/engine/cloud/page-opus-encoder.ts";
import { encodePcmChunksToWavBytes } from "../src/shared/audio/pcm-wav.ts";

/** In a page: a recording of a low tone, made small where the controller has no encoder. */
export async function encodeTone(sampleRate: number, channelCount: number, minutes: number) {
  // Channels are interleaved: at 48,000 Hz in stereo, position 96,000 is one second in.
  const samples = Int16Array.from({ length: sampleRate * channelCount * 60 }, (_, at) =>
    Math.round(8000 * Math.sin((at / sampleRate / channelCount) * 2 * Math.PI * 200)),
  );
  const minute = new Uint8Array(samples.buffer);
  // One minute's array is repeated by reference. 200 Hz fits 12,000 whole waves into it, so the
  // joins are smooth.
  const bytes = encodePcmChunksToWavBytes(new Array(minutes).fill(minute), {
    sampleRate,
    channelCount,
  });
  if (!bytes) return null;
  const audio = await encodeOggOpusInPage(new Blob([bytes], { type: "audio/wav" }));
  if (!audio) return null;
  const sound = new Uint8Array(audio.bytes).buffer;
  const heard = await new OfflineAudioContext(1, 1, 16_000).decodeAudioData(sound);
  const lastSecond = heard.getChannelData(0).subarray(-16_000);
  return {
    mimeType: audio.mimeType,
    seconds: heard.duration,
    loudest: lastSecond.reduce((loudest, sample) => Math.max(loudest, Math.abs(sample)), 0),
  };
}
