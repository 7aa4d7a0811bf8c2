import { createHash } from "node:crypto";
import fs from "node:fs";
import { pipeline } from "node:stream/promises";
import { ModelInstallError } from "./model-install-error.ts";
import type { ModelFileDescriptor } from "./model-manifest.ts";

/** Larger pieces make reading and writing several times as fast as the platform's default. */
export const MODEL_FILE_BUFFER_BYTES = 1024 * 1024;

/** What a file looked like when its content was found correct. */
export type VerificationProof = { size: number; modifiedAtMs: number; sha256: string };

/** The file's size; 0 when there is none that can be read. */
export function sizeOnDisk(file: string): number {
  try {
    return fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  } catch {
    return 0;
  }
}

export async function verifyFile(
  file: string,
  { sizeBytes, sha256 }: ModelFileDescriptor,
): Promise<VerificationProof> {
  const { size, mtimeMs } = await fs.promises.stat(file);
  if (size !== sizeBytes) {
    throw new ModelInstallError(`Expected ${sizeBytes} bytes, got ${size}.`, "verifying size");
  }
  const expected = sha256.toLowerCase();
  if ((await sha256File(file)) !== expected) {
    throw new ModelInstallError("SHA-256 mismatch.", "verifying hash");
  }
  return { size, modifiedAtMs: mtimeMs, sha256: expected };
}

async function sha256File(file: string): Promise<string> {
  const hash = createHash("sha256");
  await pipeline(fs.createReadStream(file, { highWaterMark: MODEL_FILE_BUFFER_BYTES }), hash);
  return hash.digest("hex");
}
