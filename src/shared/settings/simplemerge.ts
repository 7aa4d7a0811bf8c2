import { isRecord } from "../value-kinds.ts";
import type { DeepPartial } from "./app-config.ts";

/**
 * Lays `override` over `base` into a new tree. Records merge key by key and keep the order of
 * `base`; everything else, lists and null included, replaces what was there.
 */
export function simplemerge<T>(base: T, override: DeepPartial<NoInfer<T>>): T;
export function simplemerge(base: unknown, override: unknown): unknown;
export function simplemerge(base: unknown, override: unknown): unknown {
  if (Array.isArray(override)) return override.map((item) => simplemerge(undefined, item));
  if (!isRecord(override)) return override;
  const merged: Record<string, unknown> = {};
  for (const source of [isRecord(base) ? base : {}, override]) {
    for (const [key, value] of Object.entries(source)) {
      // A file or a page can bring an own key of this name; assigning it would change the prototype.
      if (key === "__proto__" || value === undefined) continue;
      merged[key] = simplemerge(merged[key], value);
    }
  }
  return merged;
}
