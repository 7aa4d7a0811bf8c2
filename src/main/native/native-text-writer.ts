import { app } from "electron";
import { resolveNativeBinaryPath } from "./native-binary-path.ts";
import { PerCommandHelper, type PerCommandHelperOptions } from "./per-command-helper.ts";
import type { HelperRecord } from "./persistent-json-helper.ts";

const SUPPORTED_COMMANDS = ["paste", "paste_insert", "copy_selection", "activate_window"] as const;

class NativeTextWriter extends PerCommandHelper {
  constructor(options: PerCommandHelperOptions = {}) {
    super(SUPPORTED_COMMANDS, {
      name: "text-writer",
      binaryPath: () => resolveNativeBinaryPath("text-writer", { isPackaged: app.isPackaged }),
      ...options,
    });
  }
}

let writer: NativeTextWriter | null = null;

export function execNativeTextWriterJson(
  command: (typeof SUPPORTED_COMMANDS)[number],
  payload: HelperRecord = {},
  options: { timeoutMs?: number } = {},
): Promise<HelperRecord> {
  writer ??= new NativeTextWriter();
  return writer.exec(command, payload, options);
}

export function stopNativeTextWriter(): void {
  writer?.stop();
  writer = null;
}
