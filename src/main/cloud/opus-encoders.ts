import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { once } from "node:events";
import type { WebContents } from "electron";
import { toSafeByteBuffer } from "../../shared/ipc/safe-byte-buffer.ts";
import { resolveFfmpegBinary } from "../audio-processing/ffmpeg-binary.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { whenPageLeaves } from "../surfaces/page-departure.ts";

type Encoder = {
  sessionId: string;
  process: ChildProcessWithoutNullStreams;
  encoded: Promise<Uint8Array | null>;
  cancel: () => void;
};

const DEFAULT_SAMPLE_RATE_HZ = 16000;
/** At the lowest level speech is understood as well, and an hour of it is ready four times as soon. */
const OPUS_FOR_SPEECH =
  "-c:a libopus -compression_level 0 -application voip -b:a 32k -frame_duration 20 -f ogg -";

/** Turns a page's PCM16 into Ogg Opus while it records. A page has one encoder at a time. */
export function registerOpusEncoders(registry: Pick<IpcRegistry, "handle">): void {
  const encoders = new Map<WebContents, Encoder>();

  function find(page: WebContents, sessionId: string): Encoder | null {
    const encoder = encoders.get(page);
    return encoder?.sessionId === sessionId ? encoder : null;
  }

  registry.handle("cloud-opus-start", ({ sender: page }, { sessionId, sampleRate }) => {
    encoders.get(page)?.cancel();
    try {
      const process = startFfmpeg(sampleRate ?? DEFAULT_SAMPLE_RATE_HZ);
      const release = () => {
        stopWatching();
        if (encoders.get(page)?.process === process) encoders.delete(page);
      };
      const cancel = () => {
        release();
        // FFmpeg catches the signal, and then waits for the end of its input.
        process.stdin.destroy();
        process.kill();
      };
      const stopWatching = whenPageLeaves(page, cancel);
      const encoded = collectOutput(process).finally(release);
      encoders.set(page, { sessionId, process, encoded, cancel });
      return { success: true };
    } catch {
      return { success: false };
    }
  });

  registry.handle("cloud-opus-audio", async ({ sender: page }, { sessionId, audio }) => {
    const encoder = find(page, sessionId);
    const bytes = toSafeByteBuffer(audio);
    if (!bytes || !encoder?.process.stdin.writable) return { success: false };
    const { stdin } = encoder.process;
    if (!stdin.write(bytes)) {
      const drained = once(stdin, "drain").catch(() => {});
      await Promise.race([drained, encoder.encoded]);
    }
    // Should the encoder have died meanwhile, there will be no file.
    return { success: true };
  });

  registry.handle("cloud-opus-finish", async ({ sender: page }, { sessionId }) => {
    const encoder = find(page, sessionId);
    if (!encoder) return { success: false };
    encoder.process.stdin.end();
    const audio = await encoder.encoded;
    return audio ? { success: true, audio } : { success: false };
  });

  registry.handle("cloud-opus-cancel", ({ sender: page }, { sessionId }) => {
    const encoder = find(page, sessionId);
    encoder?.cancel();
    return { success: encoder !== null };
  });
}

function startFfmpeg(sampleRateHz: number): ChildProcessWithoutNullStreams {
  // Without these it studies its input for five seconds, and encodes a short recording only at its end.
  const atOnce = "-threads 1 -probesize 32 -analyzeduration 0";
  const input = `-loglevel error ${atOnce} -f s16le -ar ${sampleRateHz} -ac 1 -i -`;
  return spawn(resolveFfmpegBinary(), `${input} ${OPUS_FOR_SPEECH}`.split(" "), {
    windowsHide: true,
  });
}

/** Whether a file ends with the page that its encoder marked as the last. */
function isWholeOggFile(file: Buffer): boolean {
  const page = file.subarray(file.lastIndexOf("OggS"));
  const isLast = ((page[5] ?? 0) & 4) !== 0;
  const pieceSizes = page.subarray(27, 27 + (page[26] ?? 0));
  const size = pieceSizes.reduce((sum, piece) => sum + piece, 27 + pieceSizes.length);
  return isLast && page.length === size;
}

/** The whole file, or null when FFmpeg failed or was stopped. */
function collectOutput(process: ChildProcessWithoutNullStreams): Promise<Uint8Array | null> {
  const chunks: Buffer[] = [];
  process.stderr.resume();
  // Writing to an encoder that has just died fails; its end is what counts.
  process.stdin.on("error", () => {});
  return new Promise((resolve) => {
    process.stdout.on("data", (chunk: Buffer) => {
      chunks.push(chunk);
      if (!process.stdin.writableEnded) return;
      // FFmpeg takes ten milliseconds and more to exit, and the user is waiting for the text.
      const file = Buffer.concat(chunks);
      if (isWholeOggFile(file)) resolve(new Uint8Array(file));
    });
    process.on("error", () => resolve(null));
    process.on("close", (exitCode) => {
      resolve(exitCode === 0 ? new Uint8Array(Buffer.concat(chunks)) : null);
    });
  });
}
