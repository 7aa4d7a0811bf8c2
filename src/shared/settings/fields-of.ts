import { isRecord } from "../value-limits.ts";

/** The fields of a value that may be anything; none when it is no record. */
export function fieldsOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}
