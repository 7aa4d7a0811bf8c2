/*
 * Reduces a crash event of unknown shape to a small new object with known fields.
 * scrubDiagnosticEvent copies the plain fields, replaces message texts with fixed sentences and
 * passes exceptions and their frames down to helpers that work the same way. Since nothing is
 * copied wholesale, a field that is not named here is dropped.
 */
import { fieldsOf, isRecord } from "../../shared/value-kinds.ts";

/** What a crash report may hold: where something failed, never what it was about. */
export interface DiagnosticEvent {
  event_id?: string | number;
  timestamp?: string | number;
  level?: string | number;
  platform?: string | number;
  release?: string | number;
  environment?: string | number;
  message?: string;
  exception?: { values: DiagnosticException[] };
  /**
   * Not filled by scrubDiagnosticEvent; the caller adds its own tags to the result.
   */
  tags?: Record<string, unknown>;
}

interface DiagnosticException {
  type: string;
  value: string;
  stacktrace: { frames: DiagnosticFrame[] };
}

interface DiagnosticFrame {
  filename?: string;
  lineno?: number;
  colno?: number;
  in_app?: boolean;
}

const PLAIN_FIELDS = [
  "event_id",
  "timestamp",
  "level",
  "platform",
  "release",
  "environment",
] as const;
const ERROR_TYPES: readonly unknown[] = [
  "Error",
  "TypeError",
  "RangeError",
  "SyntaxError",
  "AbortError",
  "TimeoutError",
];

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function scrubFrame(value: unknown): DiagnosticFrame {
  const { filename, lineno, colno, in_app } = fieldsOf(value);
  // Spreading false adds nothing, so a field of the wrong type is absent rather than undefined.
  // The file name loses its query and fragment: "app.js?id=1#top" becomes "app.js".
  return {
    ...(typeof filename === "string" && { filename: filename.replace(/[?#].*$/s, "") }),
    ...(Number.isFinite(lineno) && { lineno: lineno as number }),
    ...(Number.isFinite(colno) && { colno: colno as number }),
    ...(typeof in_app === "boolean" && { in_app }),
  };
}

/**
 * Error names off the list are reported as "Error", and the original message is replaced whatever
 * it was.
 */
function scrubException(value: unknown): DiagnosticException {
  const { type, stacktrace } = fieldsOf(value);
  return {
    type: ERROR_TYPES.includes(type) ? (type as string) : "Error",
    value: "Error details were not retained.",
    stacktrace: { frames: listOf(fieldsOf(stacktrace).frames).map(scrubFrame) },
  };
}

/** Builds a new event from the few fields that are safe; everything else stays on the machine. */
export function scrubDiagnosticEvent(event: unknown): DiagnosticEvent | null {
  if (!isRecord(event)) return null;
  const scrubbed: DiagnosticEvent = {};
  for (const field of PLAIN_FIELDS) {
    const value = event[field];
    if (typeof value === "string" || typeof value === "number") scrubbed[field] = value;
  }
  // Records only that there was a message.
  if (event.message) {
    scrubbed.message = "Diagnostic event. Request content was not retained.";
  }
  const exceptions = fieldsOf(event.exception).values;
  // Without a list the exception is left out; an empty list stays an empty list.
  if (Array.isArray(exceptions)) scrubbed.exception = { values: exceptions.map(scrubException) };
  return scrubbed;
}
