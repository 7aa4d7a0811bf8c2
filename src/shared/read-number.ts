/**
 * The number that a stored value stands for; NaN for none. `Number` alone would read an empty list
 * as 0, which for a retention time means "for ever".
 */
export function readNumber(value: unknown): number {
  switch (typeof value) {
    case "number":
      return value;
    case "boolean":
      return value ? 1 : 0;
    case "string":
      return /^\s*0[xob]/i.test(value) ? Number.NaN : Number(value);
    default:
      return value === null ? 0 : Number.NaN;
  }
}
