import { persistHistoryEntry } from "../renderer/engine/history/persist-entry.ts";
import { encodePcmChunksToWavBytes } from "../src/shared/audio/pcm-wav.ts";
import {
  buildHistoryEntryPayload,
  type HistoryEntryPayload,
} from "../src/shared/history/history-entry-payload.ts";
import type { PageBridge } from "../src/shared/ipc/page-bridge.ts";

/** In a page: a recording of a low tone reaches the history while the controller has no encoder. */
export async function keepWithoutEncoder(
  sampleRate: number,
  channelCount: number,
  minutes: number,
) {
  const saved: HistoryEntryPayload[] = [];
  const script: Record<string, unknown> = {
    saveHistoryEntry: async (entry: HistoryEntryPayload) => {
      saved.push(entry);
      return { success: true };
    },
  };
  globalThis.api = new Proxy({} as PageBridge, {
    get: (_target, member) => script[String(member)] ?? (async () => ({ success: false })),
  });
  const samples = Int16Array.from({ length: sampleRate * channelCount * 60 }, (_, at) =>
    Math.round(8000 * Math.sin((at / sampleRate / channelCount) * 2 * Math.PI * 200)),
  );
  const minute = new Uint8Array(samples.buffer);
  const bytes = encodePcmChunksToWavBytes(new Array(minutes).fill(minute), {
    sampleRate,
    channelCount,
  });
  await persistHistoryEntry(buildHistoryEntryPayload({ audio: { mimeType: "audio/wav", bytes } }));

  const audio = saved[0]?.audio;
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
