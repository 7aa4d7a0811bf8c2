import type { IpcRegistry } from "../ipc/registry.ts";
import type { HotkeyRegistrar } from "./native-hotkey-registrar.ts";

/** Lets the engine overrule the latch; by itself, that follows what the engine records. */
export function registerHotkeyLatchStateReset(options: {
  registry: IpcRegistry;
  registerHotkey: Pick<HotkeyRegistrar, "clearLatchedState" | "setLatchedState">;
}): void {
  const { registry, registerHotkey } = options;
  registry.on("hotkeys-clear-latched-state", (_sender, reason) => {
    registerHotkey.clearLatchedState(reason);
  });
  registry.on("hotkeys-set-latched-state", (_sender, request) => {
    const mode = request?.mode;
    registerHotkey.setLatchedState(
      mode === "dictation" || mode === "copilot" ? mode : "",
      typeof request?.reason === "string" ? request.reason : "",
    );
  });
}
