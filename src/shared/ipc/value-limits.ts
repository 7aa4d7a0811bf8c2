import { isByteBlock, isRecord } from "../value-kinds.ts";

/** Bounds of one value that crosses the contract. Text lengths are UTF-16 code units. */
export interface IpcValueLimits {
  readonly maxDepth: number;
  readonly maxStringLength: number;
  readonly maxBinaryBytes: number;
  readonly maxArrayLength: number;
  readonly maxObjectKeys: number;
}

const KIB = 1024;
const MIB = 1024 * KIB;
const MAX_KEY_LENGTH = 256;

export const DEFAULT_VALUE_LIMITS: IpcValueLimits = Object.freeze({
  maxDepth: 6,
  maxStringLength: 64 * KIB,
  maxBinaryBytes: 4 * MIB,
  maxArrayLength: 1024,
  maxObjectKeys: 256,
});

/** Cloud audio is capped at 25 MiB and a screenshot at 4 MiB; these bounds admit both. */
export const RICH_MEDIA_VALUE_LIMITS: IpcValueLimits = Object.freeze({
  ...DEFAULT_VALUE_LIMITS,
  maxDepth: 12,
  maxStringLength: 6 * MIB,
  maxBinaryBytes: 32 * MIB,
});

/** The transcript of a long meeting travels whole. */
export const TRANSCRIPT_VALUE_LIMITS: IpcValueLimits = Object.freeze({
  ...RICH_MEDIA_VALUE_LIMITS,
  maxArrayLength: 100_000,
  maxObjectKeys: 4096,
});

/** A little over two hours of 16 kHz mono PCM. */
export const MEETING_DEBUG_AUDIO_VALUE_LIMITS: IpcValueLimits = Object.freeze({
  ...DEFAULT_VALUE_LIMITS,
  maxBinaryBytes: 256 * MIB,
});

/** Whether `value` consists only of what may cross the contract, within the limits. */
export function isBoundedValue(
  value: unknown,
  depth = 0,
  limits: IpcValueLimits = DEFAULT_VALUE_LIMITS,
): boolean {
  if (depth > limits.maxDepth) return false;
  if (value === null || typeof value === "boolean") return true;
  if (typeof value === "number") return Number.isFinite(value);
  if (typeof value === "string") return value.length <= limits.maxStringLength;
  if (isByteBlock(value) || ArrayBuffer.isView(value)) {
    return value.byteLength <= limits.maxBinaryBytes;
  }
  if (Array.isArray(value)) return isBoundedList(value, depth, limits);
  if (isRecord(value)) return isBoundedFields(value, depth, limits);
  return false;
}

function isBoundedList(list: unknown[], depth: number, limits: IpcValueLimits): boolean {
  if (list.length > limits.maxArrayLength) return false;
  // Not `every`: it skips holes, and a hole is a slot without a value.
  for (let index = 0; index < list.length; index += 1) {
    if (!isBoundedValue(list[index], depth + 1, limits)) return false;
  }
  return true;
}

function isBoundedFields(
  record: Record<string, unknown>,
  depth: number,
  limits: IpcValueLimits,
): boolean {
  const keys = Object.keys(record);
  return (
    keys.length <= limits.maxObjectKeys &&
    keys.every(
      (key) => key.length <= MAX_KEY_LENGTH && isBoundedValue(record[key], depth + 1, limits),
    )
  );
}

function isByteList(value: unknown, maxLength: number): value is number[] {
  if (!Array.isArray(value) || value.length > maxLength) return false;
  for (let index = 0; index < value.length; index += 1) {
    const item: unknown = value[index];
    if (!Number.isInteger(item) || (item as number) < 0 || (item as number) > 255) return false;
  }
  return true;
}

/** A byte block, a view, or a list of bytes, within the limits. */
export function isBoundedBinary(
  value: unknown,
  limits: IpcValueLimits = DEFAULT_VALUE_LIMITS,
): boolean {
  if (isByteBlock(value) || ArrayBuffer.isView(value)) {
    return value.byteLength <= limits.maxBinaryBytes;
  }
  return isByteList(value, limits.maxBinaryBytes);
}
