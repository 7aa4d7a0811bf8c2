import { app } from "electron";
import { trimBaseAddress } from "../../shared/cloud/service-address.ts";
import { parseJsonSafe } from "../../shared/parse-json-safe.ts";
import { fieldsOf } from "../../shared/value-kinds.ts";
import { LOCAL_MODEL_FILES, type LocalModelId, servedPath } from "./local-model-files.ts";
import type { ModelManifest } from "./model-manifest.ts";

/** Where models come from, and what must arrive. The two belong together: one can't change alone. */
export type ModelDownloads = {
  /**
   * An https address with an origin of its own: on that of the cloud service, where requests carry
   * a token, no redirect is followed.
   */
  baseUrl: string;
  /** By path below the address. */
  sha256: Readonly<Record<string, string>>;
};

// Set when the application is built, as a JSON text. Without a bundler there is no `import.meta.env`.
const RELEASE: unknown = import.meta.env?.MAIN_VITE_MODEL_DOWNLOADS;

/** Without a setting nobody is asked, and nothing that arrives would be right. */
const NOWHERE = "https://models.tovrin.invalid";
const NO_DIGEST = "0".repeat(64);

function readModelDownloads(): ModelDownloads {
  const setting = app.isPackaged ? RELEASE : (process.env.TOVRIN_MODEL_DOWNLOADS ?? RELEASE);
  const { baseUrl, sha256 } = fieldsOf(parseJsonSafe(setting));
  return {
    baseUrl: trimBaseAddress(baseUrl) || NOWHERE,
    sha256: fieldsOf(sha256) as ModelDownloads["sha256"],
  };
}

const { baseUrl, sha256 } = readModelDownloads();

export function getLocalModelManifest(modelId: LocalModelId): ModelManifest {
  const { version, files } = LOCAL_MODEL_FILES[modelId];
  return {
    modelId,
    version,
    files: files.map(([relativePath, sizeBytes]) => {
      const served = servedPath(modelId, relativePath);
      const digest = sha256[served] ?? NO_DIGEST;
      return { relativePath, sizeBytes, sha256: digest, url: `${baseUrl}/${served}` };
    }),
  };
}
