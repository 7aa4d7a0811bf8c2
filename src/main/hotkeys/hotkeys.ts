import { keyListener } from "./key-listener.ts";
import { createNativeHotkeyRegistrar } from "./native-hotkey-registrar.ts";

/** The controller's one hotkey registrar. */
export const registerHotkey = createNativeHotkeyRegistrar({ createKeyListener: () => keyListener });
