import { app } from "electron";
import { resolveNativeBinaryPath } from "./native-binary-path.ts";
import { type HelperRecord, PersistentJsonHelper } from "./persistent-json-helper.ts";

/**
 * Runs one process of the program for each command, so that a slow command, or one that gets its
 * process killed, never holds up another.
 */
export function createPerCommandHelper<Command extends string>(program: string) {
  const helpers = new Map<Command, PersistentJsonHelper>();

  function getHelper(command: Command): PersistentJsonHelper {
    let helper = helpers.get(command);
    if (!helper) {
      helper = new PersistentJsonHelper({
        name: `${program}:${command}`,
        binaryPath: () => resolveNativeBinaryPath(program, { isPackaged: app.isPackaged }),
      });
      helpers.set(command, helper);
    }
    return helper;
  }

  return {
    /** Spares the next request the start of its process. */
    prepare: (command: Command): boolean => getHelper(command).start(),
    exec: (
      command: Command,
      payload: HelperRecord = {},
      options: { timeoutMs?: number } = {},
    ): Promise<HelperRecord> => getHelper(command).request(command, payload, options),
    stop(): void {
      for (const helper of helpers.values()) helper.stop();
      helpers.clear();
    },
  };
}
