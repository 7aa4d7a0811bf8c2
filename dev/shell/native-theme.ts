import { EventEmitter } from "node:events";

type Theme = Electron.NativeTheme["themeSource"];

/** A headless machine has no theme of its own: "system" reads as light. */
class ShellTheme extends EventEmitter {
  #source: Theme = "system";

  get themeSource(): Theme {
    return this.#source;
  }

  set themeSource(source: Theme) {
    const wasDark = this.shouldUseDarkColors;
    this.#source = source;
    if (this.shouldUseDarkColors !== wasDark) this.emit("updated");
  }

  get shouldUseDarkColors(): boolean {
    return this.#source === "dark";
  }
}

export const nativeTheme = new ShellTheme() satisfies Pick<
  Electron.NativeTheme,
  "themeSource" | "shouldUseDarkColors"
>;
