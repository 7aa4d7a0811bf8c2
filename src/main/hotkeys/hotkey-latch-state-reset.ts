import type { IpcRegistry } from "../ipc/registry.ts";
import type { HotkeyRegistrar } from "./native-hotkey-registrar.ts";

/** Lets the engine clear or restore the latch, so that the next press means what the user sees. */
export function registerHotkeyLatchStateReset(options: {
  registry: IpcRegistry;
  registerHotkey: Pick<HotkeyRegistrar, "clearLatchedState" | "setLatchedState">;
}): void {
  const { registry, registerHotkey } = options;
  registry.on("hotkeys-clear-latched-state", (_sender, reason, lastHotkeyAtMs) => {
    registerHotkey.clearLatchedState(reason, lastHotkeyAtMs);
  });
  registry.on("hotkeys-set-latched-state", (_sender, request) => {
    const mode = request?.mode;
    registerHotkey.setLatchedState(
      mode === "dictation" || mode === "copilot" ? mode : "",
      typeof request?.reason === "string" ? request.reason : "",
    );
  });
}
