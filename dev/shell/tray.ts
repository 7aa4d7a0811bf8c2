import { EventEmitter } from "node:events";
import type { Menu } from "./menu.ts";

/** Balloons are missing, as on every system but Windows. */
export class Tray extends EventEmitter {
  static readonly all = new Set<Tray>();
  toolTip = "";
  menu: Menu | null = null;

  constructor(_image: unknown) {
    super();
    Tray.all.add(this);
  }

  setImage(): void {}

  setToolTip(toolTip: string): void {
    this.toolTip = toolTip;
  }

  setContextMenu(menu: Menu | null): void {
    this.menu = menu;
  }

  destroy(): void {
    Tray.all.delete(this);
  }

  isDestroyed(): boolean {
    return !Tray.all.has(this);
  }
}
