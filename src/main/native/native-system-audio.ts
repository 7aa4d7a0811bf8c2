/*
 * Sends volume and activity commands to one system-audio helper that all callers share.
 */
import { app } from "electron";
import { resolveNativeBinaryPath } from "./native-binary-path.ts";
import { type HelperRecord, PersistentJsonHelper } from "./persistent-json-helper.ts";

const systemAudio = new PersistentJsonHelper({
  name: "system-audio",
  // `isPackaged` must be passed on: without it, the resolver looks in the build folder.
  binaryPath: () => resolveNativeBinaryPath("system-audio", { isPackaged: app.isPackaged }),
});

export const execNativeSystemAudioJson = (
  command: "get_volume" | "set_volume" | "get_activity",
  payload: HelperRecord = {},
): Promise<HelperRecord> => systemAudio.request(command, payload);

export const stopNativeSystemAudio = (): void => systemAudio.stop();
