import { readFileSync } from "node:fs";

const PNG_SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex");
const PNG_SIZE_OFFSET = 16;

function fromPng(bytes: Buffer): Electron.NativeImage {
  const isPng = bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE);
  const size = isPng
    ? {
        width: bytes.readUInt32BE(PNG_SIZE_OFFSET),
        height: bytes.readUInt32BE(PNG_SIZE_OFFSET + 4),
      }
    : { width: 0, height: 0 };
  const image = {
    isEmpty: () => !isPng,
    getSize: () => size,
    getAspectRatio: () => (isPng ? size.width / size.height : 1),
    toPNG: () => (isPng ? bytes : Buffer.alloc(0)),
    toDataURL: () => `data:image/png;base64,${isPng ? bytes.toString("base64") : ""}`,
    isTemplateImage: () => false,
    setTemplateImage: () => {},
  } satisfies Partial<Electron.NativeImage>;
  return image as unknown as Electron.NativeImage;
}

/** Images as PNG files; whatever else is given counts as an empty image. */
export const nativeImage = {
  createEmpty: () => fromPng(Buffer.alloc(0)),
  createFromBuffer: (bytes: Buffer) => fromPng(bytes),
  createFromDataURL: (url: string) => fromPng(Buffer.from(url.split(",", 2)[1] ?? "", "base64")),
  createFromPath(path: string) {
    try {
      return fromPng(readFileSync(path));
    } catch {
      return fromPng(Buffer.alloc(0));
    }
  },
} satisfies Partial<typeof Electron.nativeImage>;
