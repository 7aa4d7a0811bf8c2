import { readFileSync } from "node:fs";
import { crc32, deflateSync } from "node:zlib";

const PNG_SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex");
const PNG_SIZE_OFFSET = 16;

const JPEG_START = Buffer.from("ffd8", "hex");
const JPEG_FRAME = Buffer.from("ffc0", "hex");
const JPEG_HEIGHT_OFFSET = 5;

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

/** A photo, which nobody asks for in another form: encoding it again takes a busy machine a second. */
function fromJpeg(bytes: Buffer): Electron.NativeImage {
  const frame = bytes.indexOf(JPEG_FRAME);
  const height = bytes.readUInt16BE(frame + JPEG_HEIGHT_OFFSET);
  const width = bytes.readUInt16BE(frame + JPEG_HEIGHT_OFFSET + 2);
  const image = {
    isEmpty: () => false,
    getSize: () => ({ width, height }),
    toJPEG: () => bytes,
  } satisfies Partial<Electron.NativeImage>;
  return image as unknown as Electron.NativeImage;
}

/** Images as PNG files, and photos as JPEG; whatever else is given counts as an empty image. */
export const nativeImage = {
  createFromBitmap: (bitmap: Buffer, size: Electron.Size) => fromPng(encodePng(bitmap, size)),
  createEmpty: () => fromPng(Buffer.alloc(0)),
  createFromBuffer: (bytes: Buffer) =>
    bytes.subarray(0, JPEG_START.length).equals(JPEG_START) ? fromJpeg(bytes) : fromPng(bytes),
  createFromDataURL: (url: string) => fromPng(Buffer.from(url.split(",", 2)[1] ?? "", "base64")),
  createFromPath(path: string) {
    try {
      return fromPng(readFileSync(path));
    } catch {
      return fromPng(Buffer.alloc(0));
    }
  },
} satisfies Partial<typeof Electron.nativeImage>;
