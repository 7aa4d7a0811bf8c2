import { createNativeGlobalKeyListener } from "./native-global-key-listener.ts";

/**
 * The controller's one key listener, which runs while there are hotkeys. On Linux it can also be asked
 * which other program is in front, and to press keys for it.
 */
export const keyListener = createNativeGlobalKeyListener();
