import { EventEmitter } from "node:events";
import { app } from "./app.ts";
import { platform } from "./platform.ts";
import { screen } from "./screen.ts";
import { shellEvent } from "./shell-event.ts";
import { WebContents } from "./web-contents.ts";

const DEFAULT_SIZE = { width: 800, height: 600 };
const NATIVE_HANDLE_BYTES = 8;
/** A window manager's answer to a window that has come onto the screen. */
const MAPPED_AFTER_MS = 30;

let lastId = 0;
let focused: BrowserWindow | null = null;
/** From the lowest to the highest. */
const stack: BrowserWindow[] = [];

function centred({ width, height }: Electron.Size): Electron.Rectangle {
  const area = screen.getPrimaryDisplay().workArea;
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + (area.height - height) / 2),
    width,
    height,
  };
}

/** What a window manager would hold of a window; the page itself is always drawn. */
interface WindowState {
  visible: boolean;
  minimized: boolean;
  maximized: boolean;
  fullScreen: boolean;
  resizable: boolean;
  movable: boolean;
  maximizable: boolean;
  minimizable: boolean;
  closable: boolean;
  focusable: boolean;
  fullScreenable: boolean;
  skipTaskbar: boolean;
  alwaysOnTop: boolean;
  level: string;
  opacity: number;
  ignoresMouse: boolean;
  contentProtection: boolean;
  onAllWorkspaces: boolean;
  title: string;
  minimumSize: [number, number];
}

type WindowMembers =
  | "blur"
  | "center"
  | "close"
  | "destroy"
  | "focus"
  | "getBounds"
  | "getContentBounds"
  | "getMediaSourceId"
  | "getMinimumSize"
  | "getNativeWindowHandle"
  | "getNormalBounds"
  | "getOpacity"
  | "getPosition"
  | "getSize"
  | "getTitle"
  | "hide"
  | "isAlwaysOnTop"
  | "isContentProtected"
  | "isDestroyed"
  | "isFocusable"
  | "isFocused"
  | "isFullScreen"
  | "isMaximizable"
  | "isMaximized"
  | "isMinimizable"
  | "isMinimized"
  | "isMovable"
  | "isResizable"
  | "isVisible"
  | "isVisibleOnAllWorkspaces"
  | "loadFile"
  | "loadURL"
  | "maximize"
  | "minimize"
  | "moveAbove"
  | "moveTop"
  | "reload"
  | "removeMenu"
  | "restore"
  | "setAlwaysOnTop"
  | "setBackgroundColor"
  | "setBounds"
  | "setContentProtection"
  | "setFocusable"
  | "setFullScreenable"
  | "setHasShadow"
  | "setIcon"
  | "setIgnoreMouseEvents"
  | "setMaximizable"
  | "setMenu"
  | "setMenuBarVisibility"
  | "setMinimizable"
  | "setMinimumSize"
  | "setMovable"
  | "setOpacity"
  | "setPosition"
  | "setResizable"
  | "setSize"
  | "setSkipTaskbar"
  | "setTitle"
  | "setTitleBarOverlay"
  | "setVisibleOnAllWorkspaces"
  | "show"
  | "showInactive"
  | "unmaximize";

export class BrowserWindow
  extends EventEmitter
  implements Pick<Electron.BrowserWindow, WindowMembers>
{
  readonly id = ++lastId;
  readonly #page: WebContents;
  readonly #state: WindowState;
  readonly #transparent: boolean;
  #bounds: Electron.Rectangle;
  #normalBounds: Electron.Rectangle;
  #destroyed = false;

  static getAllWindows(): BrowserWindow[] {
    return [...app.windows] as BrowserWindow[];
  }

  static getFocusedWindow(): BrowserWindow | null {
    return focused;
  }

  static getStackingOrder(): BrowserWindow[] {
    return [...stack];
  }

  static fromWebContents(page: unknown): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.#page === page) ?? null;
  }

  static fromId(id: number): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.id === id) ?? null;
  }

  constructor(options: Electron.BrowserWindowConstructorOptions = {}) {
    super();
    const { width = DEFAULT_SIZE.width, height = DEFAULT_SIZE.height, x, y } = options;
    const bounds = centred({ width, height });
    this.#bounds = { ...bounds, x: x ?? bounds.x, y: y ?? bounds.y };
    this.#normalBounds = this.#bounds;
    this.#transparent = options.transparent ?? false;
    this.#state = {
      visible: false,
      minimized: false,
      maximized: false,
      fullScreen: false,
      resizable: options.resizable ?? true,
      movable: options.movable ?? true,
      maximizable: options.maximizable ?? true,
      minimizable: options.minimizable ?? true,
      closable: options.closable ?? true,
      focusable: options.focusable ?? true,
      fullScreenable: options.fullscreenable ?? true,
      skipTaskbar: options.skipTaskbar ?? false,
      alwaysOnTop: options.alwaysOnTop ?? false,
      level: "normal",
      opacity: options.opacity ?? 1,
      ignoresMouse: false,
      contentProtection: false,
      onAllWorkspaces: false,
      title: options.title ?? app.name,
      minimumSize: [options.minWidth ?? 0, options.minHeight ?? 0],
    };
    this.#page = new WebContents(options.webPreferences ?? {}, this.#view());
    this.#page.once("did-finish-load", () => this.emit("ready-to-show"));
    this.#page.on("unresponsive", () => this.emit("unresponsive"));
    this.#page.on("responsive", () => this.emit("responsive"));
    stack.push(this);
    app.addWindow(this);
    app.emit("web-contents-created", shellEvent({}), this.#page);
    if (options.show !== false) this.show();
  }

  get webContents(): WebContents {
    this.#refuseDestroyed();
    return this.#page;
  }

  /** For tests: everything a person at the screen could tell. */
  describe() {
    const { id } = this;
    return { id, url: this.#page.getURL(), bounds: this.#bounds, ...this.#state };
  }

  #refuseDestroyed(): void {
    if (this.#destroyed) throw new TypeError("Object has been destroyed");
  }

  #view() {
    return { ...this.#bounds, transparent: this.#transparent };
  }

  /** On X11 a window that is placed, or changes its look or state, takes clicks again. */
  #takeClicksAgain(): void {
    if (platform === "linux") this.#state.ignoresMouse = false;
  }

  #place(bounds: Partial<Electron.Rectangle>): void {
    this.#refuseDestroyed();
    this.#takeClicksAgain();
    const before = this.#bounds;
    const next = { ...before, ...bounds };
    const [minWidth, minHeight] = this.#state.minimumSize;
    next.width = Math.max(next.width, minWidth, 1);
    next.height = Math.max(next.height, minHeight, 1);
    this.#bounds = next;
    if (!this.#state.maximized) this.#normalBounds = next;
    const resized = next.width !== before.width || next.height !== before.height;
    const moved = next.x !== before.x || next.y !== before.y;
    if (!resized && !moved) return;
    this.#page.applyView(this.#view()).catch(() => {});
    if (resized) this.emit("resize");
    if (moved) this.emit("move");
  }

  #setVisible(visible: boolean): void {
    this.#refuseDestroyed();
    if (this.#state.visible === visible) return;
    this.#state.visible = visible;
    if (visible) setTimeout(() => this.#takeClicksAgain(), MAPPED_AFTER_MS);
    else this.blur();
    this.#page.noteWindow({ hidden: !this.isVisible() });
    this.emit(visible ? "show" : "hide");
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.loadURL(url);
  }

  loadFile(path: string): Promise<void> {
    return this.webContents.loadFile(path);
  }

  reload(): void {
    this.webContents.reload();
  }

  show(): void {
    this.#setVisible(true);
    this.focus();
  }

  showInactive(): void {
    this.#setVisible(true);
  }

  hide(): void {
    this.#setVisible(false);
  }

  focus(): void {
    this.#refuseDestroyed();
    if (focused === this || !this.#state.focusable || !this.#state.visible) return;
    focused?.blur();
    focused = this;
    this.#page.noteWindow({ focused: true });
    this.emit("focus");
    app.emit("browser-window-focus", shellEvent({}), this);
  }

  blur(): void {
    if (focused !== this) return;
    focused = null;
    this.#page.noteWindow({ focused: false });
    this.emit("blur");
    app.emit("browser-window-blur", shellEvent({}), this);
  }

  close(): void {
    if (this.#destroyed) return;
    const event = shellEvent({});
    this.emit("close", event);
    if (event.defaultPrevented) app.callQuitOff();
    else void this.#closeOncePageHasLeft();
  }

  async #closeOncePageHasLeft(): Promise<void> {
    if (await this.#page.unload()) this.destroy();
    else app.callQuitOff();
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.blur();
    this.#destroyed = true;
    stack.splice(stack.indexOf(this), 1);
    this.#page.destroy();
    this.emit("closed");
    app.removeWindow(this);
  }

  minimize(): void {
    this.#refuseDestroyed();
    if (this.#state.minimized) return;
    this.#state.minimized = true;
    this.#takeClicksAgain();
    this.#page.noteWindow({ hidden: true });
    this.blur();
    this.emit("minimize");
  }

  restore(): void {
    this.#refuseDestroyed();
    if (!this.#state.minimized) return;
    this.#state.minimized = false;
    this.#takeClicksAgain();
    this.#page.noteWindow({ hidden: !this.isVisible() });
    this.emit("restore");
  }

  maximize(): void {
    this.#refuseDestroyed();
    this.#setVisible(true);
    if (this.#state.maximized) return;
    // The window manager of X11 does it in its own time, and not to a window of fixed size.
    if (platform === "linux") setTimeout(() => this.#state.resizable && this.#maximizeNow());
    else this.#maximizeNow();
  }

  #maximizeNow(): void {
    if (this.#destroyed || this.#state.maximized) return;
    this.#state.maximized = true;
    const fillScreen = () => this.#place(screen.getDisplayMatching(this.#bounds).workArea);
    if (platform === "linux") {
      // There the new state may be told before the new size is there, which a fixed size prevents.
      this.emit("maximize");
      setTimeout(() => {
        const { maximized, resizable } = this.#state;
        if (!this.#destroyed && maximized && resizable) fillScreen();
      });
    } else {
      fillScreen();
      this.emit("maximize");
    }
  }

  unmaximize(): void {
    this.#refuseDestroyed();
    if (!this.#state.maximized) return;
    this.#state.maximized = false;
    this.#place(this.#normalBounds);
    this.emit("unmaximize");
  }

  moveTop(): void {
    this.#restack(() => stack.length);
  }

  moveAbove(mediaSourceId: string): void {
    this.#restack(() => stack.findIndex((other) => other.getMediaSourceId() === mediaSourceId) + 1);
  }

  /** X11 leaves a window that can't take the focus where it was created. */
  #restack(findPlace: () => number): void {
    this.#refuseDestroyed();
    if (platform === "linux" && !this.#state.focusable) return;
    stack.splice(stack.indexOf(this), 1);
    stack.splice(findPlace(), 0, this);
  }

  removeMenu(): void {}

  setMenu(): void {}

  setMenuBarVisibility(): void {}

  setTitleBarOverlay(): void {}

  setIcon(): void {}

  setBackgroundColor(): void {}

  setHasShadow(): void {}

  isDestroyed = () => this.#destroyed;
  isVisible = () => this.#state.visible && !this.#state.minimized;
  isFocused = () => focused === this;
  isMinimized = () => this.#state.minimized;
  isMaximized = () => this.#state.maximized;
  isFullScreen = () => this.#state.fullScreen;
  isResizable = () => this.#state.resizable;
  isMovable = () => this.#state.movable;
  isMaximizable = () => this.#state.maximizable;
  isMinimizable = () => this.#state.minimizable;
  isFocusable = () => this.#state.focusable;
  isAlwaysOnTop = () => this.#state.alwaysOnTop;
  isVisibleOnAllWorkspaces = () => this.#state.onAllWorkspaces;
  isContentProtected = () => this.#state.contentProtection;
  getOpacity = () => this.#state.opacity;
  getTitle = () => this.#state.title;
  getBounds = () => ({ ...this.#bounds });
  getContentBounds = () => ({ ...this.#bounds });
  getNormalBounds = () => ({ ...this.#normalBounds });
  getSize = () => [this.#bounds.width, this.#bounds.height];
  getPosition = () => [this.#bounds.x, this.#bounds.y];
  getMinimumSize = () => [...this.#state.minimumSize];

  getNativeWindowHandle(): Buffer {
    const handle = Buffer.alloc(NATIVE_HANDLE_BYTES);
    handle.writeUInt32LE(this.id);
    return handle;
  }

  getMediaSourceId(): string {
    return `window:${this.id}:0`;
  }

  setBounds(bounds: Partial<Electron.Rectangle>): void {
    this.#place(bounds);
  }

  setSize(width: number, height: number): void {
    this.#place({ width, height });
  }

  setPosition(x: number, y: number): void {
    this.#place({ x, y });
  }

  center(): void {
    this.#place(centred(this.#bounds));
  }

  setMinimumSize(width: number, height: number): void {
    this.#set({ minimumSize: [width, height] });
  }

  setAlwaysOnTop(alwaysOnTop: boolean, level = "floating"): void {
    this.#set({ alwaysOnTop, level: alwaysOnTop ? level : "normal" });
  }

  setVisibleOnAllWorkspaces(onAllWorkspaces: boolean): void {
    this.#set({ onAllWorkspaces });
  }

  setIgnoreMouseEvents(ignoresMouse: boolean): void {
    this.#set({ ignoresMouse });
  }

  setContentProtection(contentProtection: boolean): void {
    this.#set({ contentProtection });
  }

  setOpacity(opacity: number): void {
    this.#set({ opacity: Math.min(1, Math.max(0, opacity)) });
    this.#takeClicksAgain();
  }

  setResizable(resizable: boolean): void {
    this.#set({ resizable });
  }

  setMovable(movable: boolean): void {
    this.#set({ movable });
  }

  setMaximizable(maximizable: boolean): void {
    this.#set({ maximizable });
  }

  setMinimizable(minimizable: boolean): void {
    this.#set({ minimizable });
  }

  setFullScreenable(fullScreenable: boolean): void {
    this.#set({ fullScreenable });
  }

  setFocusable(focusable: boolean): void {
    this.#set({ focusable });
  }

  setSkipTaskbar(skipTaskbar: boolean): void {
    this.#set({ skipTaskbar });
  }

  setTitle(title: string): void {
    this.#set({ title });
  }

  #set(change: Partial<WindowState>): void {
    this.#refuseDestroyed();
    Object.assign(this.#state, change);
  }
}
