import { createHash } from "node:crypto";
import fs from "node:fs";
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

/**
 * Into one buffer, over and over: with a new one for each piece the process kept 70 MB after its
 * first model, and took three times as long.
 */
async function sha256File(path: string): Promise<string> {
  const hash = createHash("sha256");
  const buffer = Buffer.allocUnsafeSlow(MODEL_FILE_BUFFER_BYTES);
  const file = await fs.promises.open(path);
  try {
    while (true) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length, null);
      if (bytesRead === 0) return hash.digest("hex");
      hash.update(buffer.subarray(0, bytesRead));
    }
  } finally {
    await file.close();
  }
}
