import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import { readFileSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import type { WebSocket } from "ws";
import { browserSession } from "./browser-session.ts";
import type { CdpEvent, Chromium } from "./chromium.ts";
import { clipboard } from "./clipboard.ts";
import { answerRequest, ipcMain } from "./ipc-main.ts";
import { nativeImage } from "./native-image.ts";
import { nativeTheme } from "./native-theme.ts";
import { PageInput } from "./page-input.ts";
import {
  type BridgeSettings,
  createWorldLink,
  type PageMessage,
  runBridgeWorld,
  runPageWorld,
  type ShellMessage,
  type WindowView,
} from "./page-worlds.ts";
import { platform } from "./platform.ts";
import { screen } from "./screen.ts";
import { askForDisplay, askPermission, session } from "./session.ts";
import { shellEvent } from "./shell-event.ts";
import { ShellFrame } from "./web-frame.ts";
import { createWire } from "./wire.ts";

const CRASH_TIMEOUT_MS = 500;
/** The browser itself gives a hanging page a second for its last words, and half a one more. */
const UNLOAD_TIMEOUT_MS = 2000;
const BRIDGE_WORLD = "shell-bridge";
const ANNOUNCE = "__shellAnnounce";

/** The browser's own numbers for the failures that a local page can meet. */
const NET_ERRORS: Readonly<Record<string, number>> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_ACCESS_DENIED: -10,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
};

const GONE_REASONS: readonly [RegExp, Electron.RenderProcessGoneDetails["reason"]][] = [
  [/oom|memory/, "oom"],
  [/kill/, "killed"],
  [/abnormal/, "abnormal-exit"],
  [/fail/, "launch-failed"],
];

const CONSOLE_LEVELS: Readonly<Record<string, "debug" | "info" | "warning" | "error">> = {
  debug: "debug",
  verbose: "debug",
  warning: "warning",
  error: "error",
  assert: "error",
};

interface PageView {
  width: number;
  height: number;
  x: number;
  y: number;
  transparent: boolean;
}

interface Load {
  url: string;
  done: PromiseWithResolvers<void>;
}

interface RemoteObject {
  type: string;
  value?: unknown;
  description?: string;
}

interface ExceptionDetails {
  text: string;
  exception?: RemoteObject;
  stackTrace?: unknown;
}

const wire = createWire();
const live = new Map<number, WebContents>();
const byTarget = new Map<string, WebContents>();
let lastId = 0;

nativeTheme.on("updated", () => {
  for (const page of live.values()) page.applyTheme().catch(() => {});
});
screen.on("display-metrics-changed", () => {
  for (const page of live.values()) page.applyView().catch(() => {});
});

const withoutFragment = (url: string): string => url.split("#", 1)[0] ?? "";

type PageMembers =
  | "capturePage"
  | "copy"
  | "cut"
  | "executeJavaScript"
  | "focus"
  | "forcefullyCrashRenderer"
  | "getTitle"
  | "getURL"
  | "id"
  | "insertText"
  | "isCrashed"
  | "isDestroyed"
  | "isLoading"
  | "isLoadingMainFrame"
  | "loadFile"
  | "loadURL"
  | "paste"
  | "redo"
  | "reload"
  | "selectAll"
  | "send"
  | "stop"
  | "undo";

/** One page: a tab of the headless browser, seen as the desktop shell shows it. */
export class WebContents extends EventEmitter implements Pick<Electron.WebContents, PageMembers> {
  readonly id = ++lastId;
  readonly mainFrame = new ShellFrame(null);
  readonly session = session.defaultSession;
  ready: Promise<void>;
  readonly preferences: Electron.WebPreferences;
  readonly input = new PageInput(
    (method, params) => this.#send(method, params),
    (isResponsive) => this.emit(isResponsive ? "responsive" : "unresponsive"),
  );

  #send: Chromium["send"] = () => Promise.reject(new Error("The page has not been opened yet."));
  readonly #token = randomUUID();
  readonly #frames = new Map<string, ShellFrame>();
  readonly #worlds = new Map<number, string>();
  #targetId = "";
  #closeTab = (): void => {};
  #destroyed = false;
  #crashed = false;
  #loading = false;
  #load: Load | null = null;
  #ownNavigation = "";
  #failedLoad = false;
  #committed = false;
  #view: PageView;
  #openHandler: ((details: Electron.HandlerDetails) => unknown) | undefined;
  #leaving: PromiseWithResolvers<boolean> | null = null;
  #answer: Promise<void> | null = null;
  #windowView: WindowView = { hidden: false, focused: false };

  static fromId(id: number): WebContents | undefined {
    return live.get(id);
  }

  static getAllWebContents(): WebContents[] {
    return [...live.values()];
  }

  constructor(preferences: Electron.WebPreferences, view: PageView) {
    super();
    this.preferences = preferences;
    this.#view = view;
    live.set(this.id, this);
    this.ready = this.#openTab();
    // A page that cannot be opened fails its first load; without one there is nobody to tell.
    this.ready.catch(() => {});
  }

  async #openTab(): Promise<void> {
    const { chromium, pageSocket } = await browserSession();
    const { targetId } = await chromium.send<{ targetId: string }>("Target.createTarget", {
      url: "about:blank",
      newWindow: true,
    });
    this.#targetId = targetId;
    byTarget.set(targetId, this);
    chromium.listen("", ({ method, params }) => {
      if (method === "Target.targetCrashed") {
        const page = byTarget.get(String(params.targetId));
        if (page) page.#onCrash(String(params.status), Number(params.errorCode));
      }
      if (method === "Target.targetDestroyed") {
        const page = byTarget.get(String(params.targetId));
        if (page) page.#leaving?.resolve(true);
      }
      if (method !== "Target.targetCreated") return;
      const { targetId, openerId } = params.targetInfo as Record<string, string>;
      // No page of ours may open windows; what it opened all the same goes at once.
      if (byTarget.has(openerId ?? "")) {
        chromium.send("Target.closeTarget", { targetId }).catch(() => {});
      }
    });
    const { sessionId } = await chromium.send<{ sessionId: string }>("Target.attachToTarget", {
      targetId,
      flatten: true,
    });
    this.#send = (method, params) => chromium.send(method, params, sessionId);
    this.#frames.set(targetId, this.mainFrame);

    const opened = Promise.withResolvers<void>();
    chromium.listen(sessionId, (event) => {
      if (event.method === "Page.frameStoppedLoading") opened.resolve();
    });
    const address = pageSocket.admit(this.#token, (connection, socket) =>
      this.#connect(connection, socket),
    );
    await Promise.all([
      this.#send("Page.enable"),
      this.#send("Runtime.enable"),
      this.#send("Log.enable"),
      this.#send("Inspector.enable"),
      // Each document asks before it is fetched, so that a navigation can be refused.
      this.#send("Fetch.enable", { patterns: [{ urlPattern: "*", resourceType: "Document" }] }),
      this.#installBridge(address),
      this.applyView(),
      this.applyTheme(),
    ]);
    // A navigation that overtakes the empty first document is dropped without a word.
    const { result } = await this.#send<{ result: RemoteObject }>("Runtime.evaluate", {
      expression: "document.readyState",
    });
    if (result.value !== "complete") await opened.promise;
    chromium.listen(sessionId, ({ method, params }) => this.#onBrowserEvent[method]?.(params));
    this.#closeTab = () => {
      byTarget.delete(targetId);
      chromium.forget(sessionId);
      pageSocket.dismiss(this.#token);
      chromium.send("Target.closeTarget", { targetId }).catch(() => {});
    };
    if (this.#destroyed) this.#closeTab();
  }

  async #installBridge(address: string): Promise<void> {
    const { preload, nodeIntegrationInSubFrames = false } = this.preferences;
    if (!preload) return;
    let script: string;
    try {
      script = readFileSync(preload, "utf8");
    } catch (error) {
      this.emit("preload-error", shellEvent({}), preload, error);
      return;
    }
    const { arch, versions } = process;
    const settings: BridgeSettings = {
      secret: `shell-${randomUUID()}`,
      announce: ANNOUNCE,
      address,
      inSubFrames: nodeIntegrationInSubFrames,
      process: { platform, arch, versions: { ...versions } },
    };
    const link = String(createWorldLink);
    await this.#send("Runtime.addBinding", {
      name: ANNOUNCE,
      executionContextName: BRIDGE_WORLD,
    });
    await this.#send("Page.addScriptToEvaluateOnNewDocument", {
      source: `(${runPageWorld})(${link}, ${JSON.stringify(settings.secret)})`,
    });
    await this.#send("Page.addScriptToEvaluateOnNewDocument", {
      worldName: BRIDGE_WORLD,
      source: `(${runBridgeWorld})(${link}, ${createWire}, ${JSON.stringify(settings)},
        function (require, module, exports, process) {${script}\n})`,
    });
  }

  readonly #onBrowserEvent: Readonly<Record<string, (params: CdpEvent["params"]) => void>> = {
    "Page.frameAttached": ({ frameId, parentFrameId }) => {
      const parent = this.#frames.get(String(parentFrameId)) ?? this.mainFrame;
      this.#frames.set(String(frameId), new ShellFrame(parent));
    },
    "Page.frameDetached": ({ frameId, reason }) => {
      if (reason === "remove") this.#detach(String(frameId));
    },
    "Page.frameNavigated": ({ frame }) =>
      this.#onNavigated(frame as Record<string, string | undefined>),
    "Page.navigatedWithinDocument": ({ frameId, url }) => {
      const frame = this.#frames.get(String(frameId));
      if (frame) frame.url = String(url);
    },
    "Page.frameStartedLoading": ({ frameId }) => {
      if (frameId === this.#targetId) this.#onLoadBegins();
    },
    "Page.frameStoppedLoading": ({ frameId }) => {
      if (frameId === this.#targetId) this.#onLoadEnds();
    },
    "Page.windowOpen": ({ url, windowName, windowFeatures }) => {
      this.#openHandler?.({
        url: String(url),
        frameName: String(windowName),
        features: (windowFeatures as string[]).join(),
        disposition: "new-window",
        referrer: { url: this.getURL(), policy: "default" },
      });
    },
    "Page.javascriptDialogOpening": ({ type }) => {
      const event = shellEvent({});
      if (type === "beforeunload") this.emit("will-prevent-unload", event);
      const accept = event.defaultPrevented;
      this.#answer = this.#answerDialog(accept).catch(() => {});
      if (!accept) this.#leaving?.resolve(false);
    },
    "Fetch.requestPaused": (params) => this.#onDocumentRequest(params),
    "Runtime.executionContextCreated": (params) => {
      const context = params.context as { id: number; auxData: { frameId: string } };
      this.#worlds.set(context.id, context.auxData.frameId);
    },
    "Runtime.executionContextDestroyed": ({ executionContextId }) => {
      this.#worlds.delete(Number(executionContextId));
    },
    "Runtime.bindingCalled": (params) => {
      if (params.name === ANNOUNCE) this.#onAnnouncement(params);
    },
    "Runtime.consoleAPICalled": ({ type, args, stackTrace }) => {
      const texts = (args as RemoteObject[]).map(({ value, description }) =>
        String(value ?? description),
      );
      this.#onConsole(String(type), texts.join(" "), stackTrace);
    },
    "Runtime.exceptionThrown": ({ exceptionDetails }) => {
      const { text, exception, stackTrace } = exceptionDetails as ExceptionDetails;
      this.#onConsole("error", [text, exception?.description].join(" ").trim(), stackTrace);
    },
    "Log.entryAdded": ({ entry }) => {
      const { level, text, url, lineNumber } = entry as Record<string, string>;
      this.#onConsole(String(level), String(text), { callFrames: [{ url, lineNumber }] });
    },
  };

  async #answerDialog(accept: boolean): Promise<void> {
    await this.#send("Page.handleJavaScriptDialog", { accept });
    // The page stands still until it has the answer, and then passes it on.
    if (!accept) await this.#send("Runtime.evaluate", { expression: "0" });
  }

  #onLoadBegins(): void {
    if (this.#loading) return;
    this.#loading = true;
    this.#failedLoad = false;
    this.#committed = false;
    this.emit("did-start-loading");
  }

  #onLoadEnds(): void {
    if (!this.#loading) return;
    this.#loading = false;
    const load = this.#load;
    this.#load = null;
    if (this.#committed && !this.#failedLoad) this.emit("did-finish-load");
    this.emit("did-stop-loading");
    if (!load) return;
    if (this.#committed) {
      load.done.resolve();
    } else {
      // The browser dropped the navigation for another one, or for none.
      this.#load = load;
      this.#failLoad("ERR_ABORTED", load.url);
    }
  }

  #failLoad(name: string, url: string): void {
    this.#failedLoad = true;
    const load = this.#load;
    this.#load = null;
    const code = NET_ERRORS[name] ?? NET_ERRORS.ERR_FAILED;
    this.emit("did-fail-load", shellEvent({}), code, name, url, true, 0, 0);
    const error = new Error(`${name} (${code}) loading '${url}'`);
    load?.done.reject(Object.assign(error, { code: name, errno: code, url }));
  }

  #onNavigated(document: Record<string, string | undefined>): void {
    const id = document.id ?? "";
    const frame = this.#frames.get(id) ?? new ShellFrame(this.mainFrame);
    this.#frames.set(id, frame);
    frame.forgetDocument();
    frame.name = document.name ?? "";
    frame.url = (document.unreachableUrl ?? document.url ?? "") + (document.urlFragment ?? "");
    if (frame !== this.mainFrame) return;
    this.#crashed = false;
    this.#committed = true;
    if (document.unreachableUrl && !this.#failedLoad && !this.#load) {
      this.#failLoad("ERR_FAILED", document.unreachableUrl);
    }
    this.emit("did-navigate", shellEvent({}), frame.url, -1, "");
  }

  #onDocumentRequest(params: Record<string, unknown>): void {
    const { requestId, frameId } = params;
    const { url } = params.request as { url: string };
    const isOwn = withoutFragment(this.#ownNavigation) === withoutFragment(url);
    let refused = false;
    if (frameId === this.#targetId) {
      this.#ownNavigation = "";
      if (!isOwn) {
        const frame = this.mainFrame;
        const event = shellEvent({ url, isSameDocument: false, isMainFrame: true, frame });
        this.emit("will-navigate", event, url, false, true, 0, 0);
        refused = event.defaultPrevented;
      }
    }
    const answer = refused
      ? this.#send("Fetch.failRequest", { requestId, errorReason: "Aborted" })
      : this.#send("Fetch.continueRequest", { requestId });
    answer.catch(() => {});
  }

  #onConsole(type: string, message: string, stack: unknown): void {
    const [place] =
      (stack as { callFrames?: { url?: string; lineNumber?: number }[] })?.callFrames ?? [];
    const details = {
      message,
      level: CONSOLE_LEVELS[type] ?? "info",
      lineNumber: (place?.lineNumber ?? -1) + 1,
      sourceId: place?.url ?? "",
      frame: this.mainFrame,
    };
    this.emit("console-message", shellEvent(details));
  }

  #detach(frameId: string): void {
    const frame = this.#frames.get(frameId);
    this.#frames.delete(frameId);
    for (const gone of frame?.framesInSubtree ?? []) {
      gone.detached = true;
      gone.forgetDocument();
    }
    const siblings = frame?.parent?.frames ?? [];
    if (frame) siblings.splice(siblings.indexOf(frame), 1);
  }

  #onCrash(status: string, exitCode: number): void {
    if (this.#destroyed) return;
    this.#crashed = true;
    this.#loading = false;
    this.#worlds.clear();
    for (const frame of this.mainFrame.framesInSubtree) frame.forgetDocument();
    if (this.#load) this.#failLoad("ERR_FAILED", this.#load.url);
    const reason = GONE_REASONS.find(([pattern]) => pattern.test(status))?.[1] ?? "crashed";
    this.emit("render-process-gone", shellEvent({}), { reason, exitCode });
  }

  #onAnnouncement(params: Record<string, unknown>): void {
    const frame = this.#frames.get(this.#worlds.get(Number(params.executionContextId)) ?? "");
    const { connection, failure } = JSON.parse(String(params.payload));
    if (failure) {
      const error = Object.assign(new Error(failure.split("\n", 1)[0]), { stack: failure });
      this.emit("preload-error", shellEvent({}), this.preferences.preload, error);
    }
    if (!frame || !connection) return;
    frame.connection = connection;
    this.emit(`connection-${connection}`);
  }

  #connect(connection: string, socket: WebSocket): void {
    const findFrame = () =>
      this.mainFrame.framesInSubtree.find((frame) => frame.connection === connection);
    const early: Buffer[] = [];
    const holdEarly = (bytes: Buffer) => early.push(bytes);
    const begin = (): void => {
      const frame = findFrame();
      if (!frame) return;
      socket.off("message", holdEarly);
      frame.socket = socket;
      this.#tellWindowView(frame);
      for (const bytes of frame.unsent.splice(0)) socket.send(bytes);
      const receive = (bytes: Buffer) =>
        this.#receive(frame, frame.connection === connection, socket, bytes);
      early.forEach(receive);
      socket.on("message", receive);
    };
    socket.on("error", () => {});
    // The socket and the browser's events reach this process on different roads.
    socket.on("message", holdEarly);
    if (findFrame()) begin();
    else this.once(`connection-${connection}`, begin);
  }

  #receive(frame: ShellFrame, isCurrent: boolean, socket: WebSocket, bytes: Buffer): void {
    if (this.#destroyed) return;
    const message = wire.decode(bytes) as PageMessage;
    const answer = (reply: ShellMessage) => socket.send(wire.encode(reply));
    if (message[0] === "permission") {
      const [, permission, id] = message;
      void askPermission(this, permission).then((granted) => answer(["reply", id, granted]));
      return;
    }
    if (message[0] === "display-media") {
      const [, { video, audio }, id] = message;
      const request = {
        frame: frame as never,
        securityOrigin: new URL(frame.url).origin,
        videoRequested: video,
        audioRequested: audio,
        userGesture: false,
      };
      void askForDisplay(request).then((granted) => answer(["reply", id, granted]));
      return;
    }
    if (message[0] === "context-menu") {
      const place = { frame, pageURL: this.getURL(), frameURL: frame.url };
      this.emit("context-menu", shellEvent({}), { ...place, ...message[1] });
      return;
    }
    const [kind, channel, args] = message;
    const event = shellEvent({
      type: "frame",
      sender: this,
      senderFrame: isCurrent ? frame : null,
      frameId: frame.routingId,
      processId: frame.processId,
      ports: [],
      reply: (name: string, ...rest: unknown[]) => this.send(name, ...rest),
    });
    if (kind === "send") {
      ipcMain.emit(channel, event, ...args);
      return;
    }
    const id = message[3];
    answerRequest(event as never, channel, args)
      .then((result) => answer(["reply", id, result]))
      .catch((error) => answer(["failure", id, String(error)]));
  }

  send(channel: string, ...args: unknown[]): void {
    this.mainFrame.post(wire.encode(["message", channel, args] satisfies ShellMessage));
  }

  async loadURL(url: string): Promise<void> {
    if (this.#load) this.#failLoad("ERR_ABORTED", this.#load.url);
    const load: Load = { url, done: Promise.withResolvers() };
    this.#load = load;
    this.#navigate(load);
    return load.done.promise;
  }

  async #navigate(load: Load): Promise<void> {
    try {
      await this.ready;
      // The browser forgets a navigation that comes while a page refuses to go.
      await this.#answer;
      if (this.#load !== load) return;
      this.#ownNavigation = load.url;
      const { errorText, loaderId } = await this.#send<{ errorText?: string; loaderId?: string }>(
        "Page.navigate",
        { url: load.url },
      );
      if (this.#load !== load) return;
      if (errorText) {
        this.#failLoad(errorText.replace("net::", ""), load.url);
      } else if (!loaderId) {
        // Only the fragment has changed: no document is loaded.
        this.#load = null;
        load.done.resolve();
      }
    } catch (error) {
      if (this.#load === load) this.#load = null;
      load.done.reject(error);
    }
  }

  loadFile(path: string): Promise<void> {
    return this.loadURL(pathToFileURL(path).href);
  }

  reload(): void {
    void this.loadURL(this.getURL()).catch(() => {});
  }

  stop(): void {
    this.#send("Page.stopLoading").catch(() => {});
    if (this.#load) this.#failLoad("ERR_ABORTED", this.#load.url);
  }

  isLoading(): boolean {
    return this.#loading || this.#load !== null;
  }

  isLoadingMainFrame(): boolean {
    return this.isLoading();
  }

  isCrashed(): boolean {
    return this.#crashed;
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  getURL(): string {
    return this.mainFrame.url;
  }

  getTitle(): string {
    return this.getURL();
  }

  focus(): void {
    this.#send("Page.bringToFront").catch(() => {});
  }

  setWindowOpenHandler(handler: (details: Electron.HandlerDetails) => unknown): void {
    this.#openHandler = handler;
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    await this.ready;
    const { result, exceptionDetails } = await this.#send<{
      result: RemoteObject;
      exceptionDetails?: ExceptionDetails;
    }>("Runtime.evaluate", {
      expression: code,
      awaitPromise: true,
      returnByValue: true,
      userGesture,
    });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }

  async capturePage(): Promise<Electron.NativeImage> {
    await this.ready;
    const { data } = await this.#send<{ data: string }>("Page.captureScreenshot");
    return nativeImage.createFromBuffer(Buffer.from(data, "base64"));
  }

  forcefullyCrashRenderer(): void {
    // A page that hangs while it is navigated takes no more orders: its whole tab has to go.
    const late = setTimeout(() => {
      this.#closeTab();
      this.ready = this.#openTab();
      this.ready.catch(() => {});
      this.#onCrash("crashed", 0);
    }, CRASH_TIMEOUT_MS).unref();
    this.once("render-process-gone", () => clearTimeout(late));
    this.#send("Page.crash").catch(() => {});
  }

  insertText(text: string): Promise<void> {
    return this.input.insertText(text);
  }

  undo(): void {
    this.input.edit("undo");
  }

  redo(): void {
    this.input.edit("redo");
  }

  selectAll(): void {
    this.input.edit("selectAll");
  }

  copy(): void {
    void this.#copySelection();
  }

  cut(): void {
    void this.#copySelection().then(() => this.input.edit("cut"));
  }

  paste(): void {
    void clipboard.readText().then((text) => this.insertText(text));
  }

  /** The headless browser's clipboard is its own; what the user copies belongs on the real one. */
  async #copySelection(): Promise<void> {
    const text = await this.executeJavaScript(`(() => {
      const field = document.activeElement;
      return typeof field?.selectionStart === "number"
        ? field.value.slice(field.selectionStart, field.selectionEnd)
        : String(getSelection());
    })()`);
    if (text) await clipboard.writeText(String(text));
  }

  async applyView(view = this.#view): Promise<void> {
    this.#view = view;
    if (!this.#targetId) return;
    const { width, height, x, y, transparent } = view;
    const { bounds } = screen.getPrimaryDisplay();
    const color = { r: 0, g: 0, b: 0, a: 0 };
    await Promise.all([
      this.#send("Emulation.setDeviceMetricsOverride", {
        width,
        height,
        deviceScaleFactor: screen.getDisplayMatching(view).scaleFactor,
        mobile: false,
        // The page learns where it stands; the browser knows one screen that begins at 0, 0.
        positionX: Math.max(0, x),
        positionY: Math.max(0, y),
        screenWidth: Math.max(bounds.width, x + width),
        screenHeight: Math.max(bounds.height, y + height),
      }),
      this.#send("Emulation.setDefaultBackgroundColorOverride", transparent ? { color } : {}),
    ]);
  }

  /** What its window became. A page that is never throttled always counts as seen. */
  noteWindow(change: Partial<WindowView>): void {
    const next = { ...this.#windowView, ...change };
    if (this.preferences.backgroundThrottling === false) next.hidden = false;
    const { hidden, focused } = this.#windowView;
    if (next.hidden === hidden && next.focused === focused) return;
    this.#windowView = next;
    for (const frame of this.mainFrame.framesInSubtree) this.#tellWindowView(frame);
  }

  #tellWindowView(frame: ShellFrame): void {
    frame.post(wire.encode(["window", this.#windowView] satisfies ShellMessage));
  }

  async applyTheme(): Promise<void> {
    if (!this.#targetId) return;
    const value = nativeTheme.shouldUseDarkColors ? "dark" : "light";
    const features = [{ name: "prefers-color-scheme", value }];
    await this.#send("Emulation.setEmulatedMedia", { features });
  }

  /** Lets the page say its last words and go; false when it refuses to. */
  async unload(): Promise<boolean> {
    if (this.#destroyed || this.#crashed || !this.#targetId) return true;
    if (this.#leaving) return this.#leaving.promise;
    const leaving = Promise.withResolvers<boolean>();
    this.#leaving = leaving;
    const late = setTimeout(() => leaving.resolve(true), UNLOAD_TIMEOUT_MS);
    const { socket } = this.mainFrame;
    const heard = new Promise((resolve) => {
      if (socket) socket.once("close", resolve);
      else resolve(undefined);
    });
    // The browser only heeds the refusal of a page that somebody has used. Closing its window counts.
    this.#send("Runtime.evaluate", { expression: "0", userGesture: true })
      .then(() => this.#send("Page.close"))
      .catch(() => {});
    const hasLeft = await leaving.promise;
    clearTimeout(late);
    if (hasLeft) await Promise.race([heard, delay(CRASH_TIMEOUT_MS, undefined, { ref: false })]);
    this.#leaving = null;
    return hasLeft;
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    live.delete(this.id);
    for (const frame of this.mainFrame.framesInSubtree) {
      frame.detached = true;
      frame.forgetDocument();
    }
    this.#closeTab();
    this.emit("destroyed");
  }
}
