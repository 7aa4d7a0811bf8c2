import { app } from "electron";
import { resolveNativeBinaryPath } from "./native-binary-path.ts";
import { PerCommandHelper, type PerCommandHelperOptions } from "./per-command-helper.ts";
import type { HelperRecord } from "./persistent-json-helper.ts";

const SUPPORTED_COMMANDS = ["active_window", "selected_text", "cursor_context"] as const;

/** The text around the caret of the focused control, as the program answers "cursor_context". */
export type CursorContext = {
  success?: boolean;
  /** "ok" when the context was read. */
  status?: string;
  error?: string;
  method?: string;
  beforeTextBase64?: string;
  afterTextBase64?: string;
  focusedElement?: { frameworkId?: string; controlType?: string };
};

function resolveNativeContextReaderPath(): string {
  return resolveNativeBinaryPath("context-reader", { isPackaged: app.isPackaged });
}

class NativeContextReader extends PerCommandHelper {
  constructor(options: PerCommandHelperOptions = {}) {
    super(SUPPORTED_COMMANDS, {
      name: "context-reader",
      binaryPath: resolveNativeContextReaderPath,
      ...options,
    });
  }
}

let reader: NativeContextReader | null = null;

export function execNativeContextReaderJson(
  command: (typeof SUPPORTED_COMMANDS)[number],
  payload: HelperRecord = {},
  options: { timeoutMs?: number } = {},
): Promise<HelperRecord> {
  reader ??= new NativeContextReader();
  return reader.exec(command, payload, options);
}

/** Texts come encoded, so that no character of them can break a line. */
export function decodeBase64Utf8(value: unknown): string {
  return typeof value === "string" ? Buffer.from(value.trim(), "base64").toString("utf8") : "";
}

export function stopNativeContextReader(): void {
  reader?.stop();
  reader = null;
}
