import { mkdir, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { WAV_HEADER_BYTES } from "../../shared/audio/pcm-wav.ts";
import type { MeetingDebugAudio } from "../../shared/meetings/cloud-meeting.ts";

/** What one microphone heard of a whole room, for development: recognition is judged against it. */
export async function saveMeetingDebugAudio({
  wavBuffer,
  startedAtMs,
}: MeetingDebugAudio): Promise<string> {
  const isWav = Buffer.from(wavBuffer.subarray(0, 4)).toString("latin1") === "RIFF";
  if (!isWav || wavBuffer.byteLength <= WAV_HEADER_BYTES) {
    throw new Error("Meeting debug audio must be a non-empty WAV file.");
  }
  const folder = path.join(tmpdir(), "Tovrin", "meeting-audio-debug");
  await mkdir(folder, { recursive: true });
  const time = new Date(startedAtMs).toISOString().replaceAll(/[:.]/g, "-");
  const filePath = path.join(folder, `speakers-room-${time}.wav`);
  await writeFile(filePath, wavBuffer);
  return filePath;
}
