import { isByteBlock, isRecord } from "../value-kinds.ts";

function toByte(item: unknown): number {
  return typeof item === "number" && Number.isFinite(item) ? Math.trunc(item) & 0xff : 0;
}

/**
 * A fresh buffer that owns its bytes, whatever shape they arrived in; null when there are none.
 * A view gives the raw bytes of its span, never its element values.
 */
export function toSafeByteBuffer(
  value: unknown,
  fieldName = "audioBuffer",
): Uint8Array<ArrayBuffer> | null {
  if (value === null || value === undefined) return null;
  if (isByteBlock(value)) return new Uint8Array(value).slice();
  if (ArrayBuffer.isView(value)) {
    return new Uint8Array(value.buffer, value.byteOffset, value.byteLength).slice();
  }
  if (Array.isArray(value)) return Uint8Array.from(value, toByte);
  if (isRecord(value) && value.type === "Buffer" && Array.isArray(value.data)) {
    return Uint8Array.from(value.data, toByte);
  }
  throw new TypeError(`Unsupported ${fieldName} payload type.`);
}
