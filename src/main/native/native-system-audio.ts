import { app } from "electron";
import { resolveNativeBinaryPath } from "./native-binary-path.ts";
import {
  type HelperRecord,
  PersistentJsonHelper,
  type PersistentJsonHelperOptions,
} from "./persistent-json-helper.ts";

const TIMEOUT_MS = 2000;

function resolveNativeSystemAudioPath(): string {
  return resolveNativeBinaryPath("system-audio", { isPackaged: app.isPackaged });
}

class NativeSystemAudio extends PersistentJsonHelper {
  constructor(options: Partial<PersistentJsonHelperOptions> = {}) {
    super({ name: "system-audio", binaryPath: resolveNativeSystemAudioPath, ...options });
  }
}

let systemAudio: NativeSystemAudio | null = null;

export function execNativeSystemAudioJson(
  command: "get_volume" | "set_volume" | "get_activity",
  payload: HelperRecord = {},
  options: { timeoutMs?: number } = {},
): Promise<HelperRecord> {
  systemAudio ??= new NativeSystemAudio();
  return systemAudio.request(command, payload, { timeoutMs: TIMEOUT_MS, ...options });
}

export function stopNativeSystemAudio(): void {
  systemAudio?.stop();
  systemAudio = null;
}
