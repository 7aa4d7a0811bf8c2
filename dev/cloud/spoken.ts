import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";

const WAV_HEADER_BYTES = 44;

/** A sentence as a synthetic voice speaks it: 16 kHz mono WAV, and its bare PCM16 samples. */
export function speak(
  text: string,
  voice: "slt" | "rms" = "slt",
): Record<"wav" | "pcm", Uint8Array<ArrayBuffer>> {
  const folder = mkdtempSync(path.join(tmpdir(), "tovrin-spoken-"));
  const file = path.join(folder, "spoken.wav");
  execFileSync("flite", ["-voice", voice, "-t", text, "-o", file]);
  const wav = new Uint8Array(readFileSync(file));
  rmSync(folder, { recursive: true });
  return { wav, pcm: wav.subarray(WAV_HEADER_BYTES) };
}
