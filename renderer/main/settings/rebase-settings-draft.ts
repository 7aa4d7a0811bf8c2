import { isRecord } from "../../../src/shared/value-kinds.ts";

export const isSameSetting = (one: unknown, other: unknown): boolean =>
  JSON.stringify(one) === JSON.stringify(other);

/**
 * Brings a draft onto newer settings: what the user changed since `previous` stays, all else
 * follows. Lists are kept or replaced whole.
 */
export function rebaseSettingsDraft<Draft>(
  previous: Draft | undefined,
  draft: Draft,
  next: Draft,
): Draft {
  if (isSameSetting(previous, draft)) return next;
  if (!isRecord(previous) || !isRecord(draft) || !isRecord(next)) return draft;
  const fields = [...new Set([...Object.keys(next), ...Object.keys(draft)])];
  return Object.fromEntries(
    fields.map((name) => [name, rebaseSettingsDraft(previous[name], draft[name], next[name])]),
  ) as Draft;
}
