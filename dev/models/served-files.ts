import { createHash } from "node:crypto";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import {
  LOCAL_MODEL_FILES,
  type LocalModelId,
  servedPath,
} from "../../src/main/models/local-model-files.ts";

const BLOCK = Buffer.alloc(1024 * 1024);

/** What the product downloads, by path: files of the true sizes, and of no further use. */
export const SERVED_FILES: ReadonlyMap<string, number> = new Map(
  (Object.keys(LOCAL_MODEL_FILES) as LocalModelId[]).flatMap((modelId) =>
    LOCAL_MODEL_FILES[modelId].files.map(([relativePath, sizeBytes]): [string, number] => [
      servedPath(modelId, relativePath),
      sizeBytes,
    ]),
  ),
);

/** Made as it is read: the file's path as its first line, then zeros. */
export function readServedFile(path: string, offset = 0): Readable {
  const sizeBytes = SERVED_FILES.get(path) ?? 0;
  const head = Buffer.from(`${path}\n`).subarray(0, sizeBytes);
  function* blocks() {
    if (offset < head.byteLength) yield head.subarray(offset);
    let left = sizeBytes - Math.max(offset, head.byteLength);
    for (; left > 0; left -= BLOCK.byteLength) yield BLOCK.subarray(0, left);
  }
  return Readable.from(blocks(), { objectMode: false });
}

export async function digestServedFile(path: string): Promise<string> {
  const hash = createHash("sha256");
  await pipeline(readServedFile(path), hash);
  return hash.digest("hex");
}

// Seven gigabytes take a while to read, so their digests are kept: run this file after a change.
if (import.meta.main) {
  const digests: Record<string, string> = {};
  for (const path of SERVED_FILES.keys()) digests[path] = await digestServedFile(path);
  console.log(JSON.stringify(digests, null, 2));
}
