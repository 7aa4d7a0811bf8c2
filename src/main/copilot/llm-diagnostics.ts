import { isRecord } from "../../shared/value-kinds.ts";

const MAX_DIAGNOSTICS_JSON_CHARS = 24 * 1024;
const MAX_DIAGNOSTICS_STRING_CHARS = 2048;
const MAX_DIAGNOSTICS_ARRAY_ITEMS = 24;
const MAX_DIAGNOSTICS_OBJECT_KEYS = 40;
const MAX_DIAGNOSTICS_DEPTH = 6;

const DATA_URL = /^data:[^;,\s]+;base64,/i;
/** Each "data:" is taken with all that may belong to it: looked at one by one, thousands take seconds. */
const DATA_URLS_WITHIN = /data:[^;,\s]+(;base64,[a-z0-9+/=]+)?/gi;
const LONG_BASE64 = /^[a-z0-9+/]{800,}={0,2}$/i;

/** Small enough to travel with an answer, and without its pictures. It may hold the user's words. */
export function toDiagnosticsJson(payload: unknown): string {
  return cutText(JSON.stringify(sanitize(payload, 0)), MAX_DIAGNOSTICS_JSON_CHARS);
}

function cutText(text: string, maxChars: number): string {
  const excess = text.length - maxChars;
  return excess > 0 ? `${text.slice(0, maxChars)}... [truncated ${excess} chars]` : text;
}

function sanitize(value: unknown, depth: number): unknown {
  if (value === null || value === undefined) return null;
  if (depth >= MAX_DIAGNOSTICS_DEPTH) return "[truncated: max depth reached]";
  if (typeof value === "number" || typeof value === "boolean") return value;
  if (Array.isArray(value)) {
    const kept = value
      .slice(0, MAX_DIAGNOSTICS_ARRAY_ITEMS)
      .map((item) => sanitize(item, depth + 1));
    const omitted = value.length - kept.length;
    return omitted > 0 ? [...kept, `[truncated array: ${omitted} items omitted]`] : kept;
  }
  if (!isRecord(value)) return sanitizeText(String(value));
  const entries = Object.entries(value);
  const kept = entries
    .slice(0, MAX_DIAGNOSTICS_OBJECT_KEYS)
    .map(([key, item]) => [key, sanitize(item, depth + 1)]);
  const omitted = entries.length - kept.length;
  return { ...Object.fromEntries(kept), ...(omitted > 0 ? { __truncatedKeys: omitted } : {}) };
}

function sanitizeText(text: string): string {
  const whole = text.trim();
  if (DATA_URL.test(whole)) return `[redacted data-url, length=${whole.length}]`;
  if (LONG_BASE64.test(whole)) return `[redacted base64-like string, length=${whole.length}]`;
  const withoutPictures = text.replace(DATA_URLS_WITHIN, (url, picture) =>
    picture ? `[redacted data-url, length=${url.length}]` : url,
  );
  return whole && cutText(withoutPictures, MAX_DIAGNOSTICS_STRING_CHARS);
}
