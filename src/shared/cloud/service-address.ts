export function normalizePathSegment(value: unknown, fallback = ""): string {
  const path = typeof value === "string" ? value.trim() : "";
  if (!path) return fallback;
  return path.startsWith("/") ? path : `/${path}`;
}

export function trimBaseAddress(value: unknown): string {
  return typeof value === "string" ? value.trim().replace(/\/+$/, "") : "";
}

export function combineUrl(base: unknown, path: unknown): string {
  return trimBaseAddress(base) + normalizePathSegment(path);
}
