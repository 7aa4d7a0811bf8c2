import { mkdir, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { app } from "electron";
import { WAV_HEADER_BYTES } from "../../shared/audio/pcm-wav.ts";
import type { MeetingDebugAudio } from "../../shared/meetings/cloud-meeting.ts";

/**
 * What one microphone heard of a whole room, to judge recognition against. Only a developer who asks
 * for it gets it: it is a recording of everybody there, and nothing deletes it.
 */
export const isDebugAudioWanted = () =>
  !app.isPackaged && process.env.TOVRIN_MEETING_DEBUG_AUDIO === "1";

export async function saveMeetingDebugAudio({
  wavBuffer,
  startedAtMs,
}: MeetingDebugAudio): Promise<string> {
  const isWav = Buffer.from(wavBuffer.subarray(0, 4)).toString("latin1") === "RIFF";
  if (!isWav || wavBuffer.byteLength <= WAV_HEADER_BYTES) {
    throw new Error("Meeting debug audio must be a non-empty WAV file.");
  }
  const folder = path.join(tmpdir(), "Tovrin", "meeting-audio-debug");
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const time = new Date(startedAtMs).toISOString().replaceAll(/[:.]/g, "-");
  const filePath = path.join(folder, `speakers-room-${time}.wav`);
  await writeFile(filePath, wavBuffer, { mode: 0o600 });
  return filePath;
}
