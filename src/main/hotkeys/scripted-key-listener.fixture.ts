import { EventEmitter } from "node:events";

/** Tests: a key listener whose keys the test presses. */
export class ScriptedKeyListener extends EventEmitter {
  chords: unknown;
  start() {
    this.emit("ready");
  }
  stop() {}
  resetInputState() {
    return true;
  }
  async ask() {
    return { sent: true };
  }
  registerHotkeys(chords: unknown) {
    this.chords = chords;
    return true;
  }
}

/** For tests that put this file in the place of the real listener's. */
export const keyListener = new ScriptedKeyListener();
export const createNativeGlobalKeyListener = () => keyListener;
