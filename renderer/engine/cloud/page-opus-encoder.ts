import { REALTIME_PCM_SAMPLE_RATE, WAV_HEADER_BYTES } from "../../../src/shared/audio/pcm-wav.ts";
import type { BinaryAttachment } from "../../../src/shared/history/history-entry-payload.ts";
import { RICH_MEDIA_VALUE_LIMITS } from "../../../src/shared/ipc/value-limits.ts";
import { readAttachment } from "../audio/read-attachment.ts";
import { readWavSampleRate } from "./wav-sample-rate.ts";

const BITS_PER_SECOND = 32_000;
const MIN_BITS_PER_SECOND = 6000;
/** Leaves room for what the container adds, and for passages that need more than the average. */
const USABLE_BITS = RICH_MEDIA_VALUE_LIMITS.maxBinaryBytes * 8 * 0.9;

/** Ogg counts Opus in samples of this rate, whatever the recording's. */
const GRANULES_PER_US = 48_000 / 1_000_000;
/** Their lengths always fit the page's header, however long the packets are. */
const PACKETS_PER_PAGE = 40;
const PAGE_HEADER_BYTES = 27;
const FIRST_PAGE = 2;
const LAST_PAGE = 4;

const COMMENTS = new TextEncoder().encode("OpusTags\0\0\0\0\0\0\0\0");

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, byte) => {
  let crc = byte << 24;
  for (let bit = 0; bit < 8; bit += 1) crc = (crc << 1) ^ (crc < 0 ? 0x04c11db7 : 0);
  return crc;
});

interface Packet {
  bytes: Uint8Array<ArrayBuffer>;
  endUs: number;
}

function buildPage(
  packets: readonly Packet[],
  flags: number,
  pageNumber: number,
): Uint8Array<ArrayBuffer> {
  // A packet's length is a row of 255s and whatever remains.
  const lacing = packets.flatMap(({ bytes }) => [
    ...new Array<number>(Math.floor(bytes.length / 255)).fill(255),
    bytes.length % 255,
  ]);
  let offset = PAGE_HEADER_BYTES + lacing.length;
  const page = new Uint8Array(packets.reduce((size, { bytes }) => size + bytes.length, offset));
  const header = new DataView(page.buffer);
  page.set(new TextEncoder().encode("OggS"));
  header.setUint8(5, flags);
  const granules = Math.round((packets.at(-1)?.endUs ?? 0) * GRANULES_PER_US);
  header.setBigUint64(6, BigInt(granules), true);
  header.setUint32(14, 1, true);
  header.setUint32(18, pageNumber, true);
  header.setUint8(26, lacing.length);
  page.set(lacing, PAGE_HEADER_BYTES);
  for (const { bytes } of packets) {
    page.set(bytes, offset);
    offset += bytes.length;
  }
  const crc = page.reduce((sum, byte) => (sum << 8) ^ (CRC_TABLE[(sum >>> 24) ^ byte] ?? 0), 0);
  header.setUint32(22, crc, true);
  return page;
}

function buildFile(identification: Uint8Array<ArrayBuffer>, packets: readonly Packet[]): Blob {
  const pages = [
    buildPage([{ bytes: identification, endUs: 0 }], FIRST_PAGE, 0),
    buildPage([{ bytes: COMMENTS, endUs: 0 }], 0, 1),
  ];
  for (let start = 0; start < packets.length; start += PACKETS_PER_PAGE) {
    const end = start + PACKETS_PER_PAGE;
    const flags = end >= packets.length ? LAST_PAGE : 0;
    pages.push(buildPage(packets.slice(start, end), flags, pages.length));
  }
  return new Blob(pages, { type: "audio/ogg" });
}

interface Sound extends Pick<AudioDataInit, "data" | "format"> {
  sampleRate: number;
  numberOfFrames: number;
}

async function readSound(recording: Blob): Promise<Sound> {
  const file = await recording.arrayBuffer();
  const sampleRate = readWavSampleRate(new Uint8Array(file));
  if (sampleRate) {
    const data = new Int16Array(file, WAV_HEADER_BYTES);
    return { format: "s16", sampleRate, numberOfFrames: data.length, data };
  }
  const decoder = new OfflineAudioContext(1, 1, REALTIME_PCM_SAMPLE_RATE);
  const sound = await decoder.decodeAudioData(file);
  return {
    format: "f32-planar",
    sampleRate: sound.sampleRate,
    numberOfFrames: sound.length,
    data: sound.getChannelData(0),
  };
}

async function encode(sound: Sound): Promise<BinaryAttachment> {
  let identification = new Uint8Array();
  const packets: Packet[] = [];
  const encoder = new AudioEncoder({
    output(chunk, metadata) {
      const description = metadata?.decoderConfig?.description;
      if (description) identification = new Uint8Array(description as ArrayBuffer);
      const bytes = new Uint8Array(chunk.byteLength);
      chunk.copyTo(bytes);
      packets.push({ bytes, endUs: chunk.timestamp + (chunk.duration ?? 0) });
    },
    // flush() rejects as well.
    error() {},
  });
  const { numberOfFrames, sampleRate } = sound;
  const affordable = Math.floor((USABLE_BITS * sampleRate) / numberOfFrames);
  const bitrate = Math.min(BITS_PER_SECOND, Math.max(MIN_BITS_PER_SECOND, affordable));
  encoder.configure({ codec: "opus", sampleRate, numberOfChannels: 1, bitrate });
  const data = new AudioData({ ...sound, numberOfChannels: 1, timestamp: 0 });
  encoder.encode(data);
  // The encoder has a hold of its own on this whole recording.
  data.close();
  await encoder.flush();
  encoder.close();
  return readAttachment(buildFile(identification, packets));
}

/** Any recording, made small enough to be uploaded and kept; null where that can't be had. */
export async function encodeOggOpusInPage(recording: Blob): Promise<BinaryAttachment | null> {
  try {
    return await encode(await readSound(recording));
  } catch {
    return null;
  }
}
