export type ModelFileDescriptor = {
  /** Below the model's folder, with forward slashes. */
  relativePath: string;
  sizeBytes: number;
  sha256: string;
  url: string;
};

/** What one version of a model consists of. */
export type ModelManifest = {
  modelId: string;
  version: string;
  files: readonly ModelFileDescriptor[];
};

const MAX_FILES = 64;
const MAX_FILE_BYTES = 4 * 1024 ** 3;
const MAX_TOTAL_BYTES = 8 * 1024 ** 3;

// Also names of folders, so "." and ".." are none.
const IDENTIFIER = /^(?!\.{1,2}$)[\w.-]{1,256}$/;
const SHA256 = /^[0-9a-f]{64}$/i;

export const totalBytesOf = (manifest: ModelManifest): number =>
  manifest.files.reduce((total, { sizeBytes }) => total + sizeBytes, 0);

export function validateManifest(manifest: ModelManifest): ModelManifest {
  const { modelId, version, files } = manifest ?? {};
  if (!isIdentifier(modelId) || !isIdentifier(version)) {
    throw new TypeError("Invalid model manifest identity.");
  }
  if (!Array.isArray(files) || files.length === 0 || files.length > MAX_FILES) {
    throw new TypeError("Invalid model manifest file list.");
  }
  let totalBytes = 0;
  for (const { relativePath, sizeBytes, sha256 } of manifest.files) {
    const isSize = Number.isInteger(sizeBytes) && sizeBytes >= 1 && sizeBytes <= MAX_FILE_BYTES;
    if (!isSafeRelativePath(relativePath) || !isSize) {
      throw new TypeError("Invalid model manifest file descriptor.");
    }
    if (typeof sha256 !== "string" || !SHA256.test(sha256)) {
      throw new TypeError("Invalid model manifest digest.");
    }
    totalBytes += sizeBytes;
    if (totalBytes > MAX_TOTAL_BYTES) throw new TypeError("Model manifest is too large.");
  }
  for (const { url } of manifest.files) {
    if (!URL.canParse(url)) throw new TypeError("Invalid model manifest URL.");
    if (!isHttps(url)) throw new TypeError("Model URLs must use HTTPS.");
  }
  return manifest;
}

export const isHttps = (address: string): boolean => new URL(address).protocol === "https:";

const isIdentifier = (value: unknown): boolean =>
  typeof value === "string" && IDENTIFIER.test(value);

/** Nothing that would leave the model's folder, on any platform. */
function isSafeRelativePath(value: unknown): boolean {
  return (
    typeof value === "string" &&
    !/[\0\\]|^[a-z]:/i.test(value) &&
    value.split("/").every((segment) => !["", ".", ".."].includes(segment))
  );
}
