import { mkdirSync, truncateSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import {
  LOCAL_MODEL_FILES,
  type LocalModelId,
  servedPath,
} from "../../src/main/models/local-model-files.ts";
import digests from "./served-digests.json" with { type: "json" };

/**
 * Installs a dictation or meeting model without a download: files of the right size that take no
 * room, and the record of them. Only a full check would notice.
 */
export function layOutModel(userDataFolder: string, modelId: LocalModelId): void {
  const folder = join(userDataFolder, "local-models", modelId);
  const { version, files } = LOCAL_MODEL_FILES[modelId];
  const record: Record<string, { sizeBytes: number; sha256: string | undefined }> = {};
  const digestOf: Record<string, string | undefined> = digests;
  for (const [relativePath, sizeBytes] of files) {
    const file = join(folder, relativePath);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, "");
    truncateSync(file, sizeBytes);
    record[relativePath] = { sizeBytes, sha256: digestOf[servedPath(modelId, relativePath)] };
  }
  const manifest = JSON.stringify({ modelId, version, files: record });
  writeFileSync(join(folder, "install-manifest.json"), manifest);
}
