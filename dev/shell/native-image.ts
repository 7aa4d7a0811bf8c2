import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { crc32, deflateSync } from "node:zlib";

const PNG_SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex");
const PNG_SIZE_OFFSET = 16;

const JPEG_SCALE = 31;

function pngChunk(name: string, data: Buffer): Buffer {
  const chunk = Buffer.alloc(data.length + 12);
  chunk.writeUInt32BE(data.length);
  chunk.write(name, 4);
  data.copy(chunk, 8);
  chunk.writeUInt32BE(crc32(chunk.subarray(4, data.length + 8)), data.length + 8);
  return chunk;
}

/** The pixels of a bitmap are blue, green, red and alpha. */
function encodePng(bitmap: Buffer, { width, height }: Electron.Size): Buffer {
  const head = Buffer.alloc(13);
  head.writeUInt32BE(width);
  head.writeUInt32BE(height, 4);
  head.set([8, 6], 8);
  // Each row begins with the number of its filter: none.
  const rows = Buffer.alloc((width * 4 + 1) * height);
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      const [blue = 0, green = 0, red = 0, alpha = 0] = bitmap.subarray((y * width + x) * 4);
      rows.set([red, green, blue, alpha], y * (width * 4 + 1) + 1 + x * 4);
    }
  }
  const chunks = [pngChunk("IHDR", head), pngChunk("IDAT", deflateSync(rows))];
  return Buffer.concat([PNG_SIGNATURE, ...chunks, pngChunk("IEND", Buffer.alloc(0))]);
}

function toJpeg(png: Buffer, quality: number): Buffer {
  const scale = String(Math.max(1, Math.round(JPEG_SCALE * (1 - quality / 100))));
  const target = ["-f", "image2pipe", "-c:v", "mjpeg", "-q:v", scale, "-"];
  return execFileSync("ffmpeg", ["-v", "error", "-f", "png_pipe", "-i", "-", ...target], {
    input: png,
    maxBuffer: png.length + 2 ** 20,
  });
}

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
    toJPEG: (quality) => (isPng ? toJpeg(bytes, quality) : Buffer.alloc(0)),
    toDataURL: () => `data:image/png;base64,${isPng ? bytes.toString("base64") : ""}`,
    isTemplateImage: () => false,
    setTemplateImage: () => {},
  } satisfies Partial<Electron.NativeImage>;
  return image as unknown as Electron.NativeImage;
}

/** Images as PNG files; whatever else is given counts as an empty image. */
export const nativeImage = {
  createFromBitmap: (bitmap: Buffer, size: Electron.Size) => fromPng(encodePng(bitmap, size)),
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
