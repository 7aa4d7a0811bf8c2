import { BrowserWindow } from "./browser-window.ts";

type EditRole = "undo" | "redo" | "cut" | "copy" | "paste" | "selectAll";
type Options = Electron.MenuItemConstructorOptions;

const ROLE_LABELS: Readonly<Record<string, string>> = {
  undo: "Undo",
  redo: "Redo",
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  selectall: "Select All",
};
const EDIT_ROLES: readonly EditRole[] = ["undo", "redo", "cut", "copy", "paste", "selectAll"];

export class MenuItem {
  readonly type: string;
  readonly label: string;
  readonly role: string | undefined;
  readonly submenu: Menu | null;
  enabled: boolean;
  visible: boolean;
  checked: boolean;
  readonly #click: Options["click"];

  constructor(options: Options) {
    this.type = options.type ?? (options.submenu ? "submenu" : "normal");
    this.role = options.role;
    this.label = options.label ?? ROLE_LABELS[options.role?.toLowerCase() ?? ""] ?? "";
    this.enabled = options.enabled ?? true;
    this.visible = options.visible ?? true;
    this.checked = options.checked ?? false;
    const { submenu } = options;
    this.submenu = Array.isArray(submenu)
      ? Menu.buildFromTemplate(submenu)
      : ((submenu as Menu | undefined) ?? null);
    this.#click = options.click;
  }

  click(): void {
    if (!this.enabled) return;
    if (this.type === "checkbox") this.checked = !this.checked;
    const window = BrowserWindow.getFocusedWindow();
    const role = EDIT_ROLES.find((name) => name.toLowerCase() === this.role?.toLowerCase());
    if (role) window?.webContents[role]();
    else this.#click?.(this as never, window as never, {} as never);
  }
}

export class Menu {
  /** The menu that stands open on the screen. */
  static open: Menu | null = null;
  static #application: Menu | null = null;
  readonly items: MenuItem[] = [];
  #onClosed: (() => void) | undefined;

  static buildFromTemplate(template: (Options | MenuItem)[]): Menu {
    const menu = new Menu();
    for (const entry of template) {
      menu.append(entry instanceof MenuItem ? entry : new MenuItem(entry));
    }
    return menu;
  }

  static setApplicationMenu(menu: Menu | null): void {
    Menu.#application = menu;
  }

  static getApplicationMenu(): Menu | null {
    return Menu.#application;
  }

  append(item: MenuItem): void {
    this.items.push(item);
  }

  popup({ callback }: Electron.PopupOptions = {}): void {
    Menu.open?.closePopup();
    Menu.open = this;
    this.#onClosed = callback;
  }

  closePopup(): void {
    if (Menu.open !== this) return;
    Menu.open = null;
    this.#onClosed?.();
  }

  /** For tests: what a click on the entry with this label does; submenus are searched too. */
  choose(label: string): boolean {
    const item = this.items.find((entry) => entry.label.replaceAll("&&", "&") === label);
    if (!item) return this.items.some((entry) => entry.submenu?.choose(label));
    this.closePopup();
    item.click();
    return true;
  }
}
