/*
 * Connects a page's own code with the application's bridge script, and that script with the shell
 * over a WebSocket. runPageWorld has to run first: it waits for an event named by the shared
 * secret, with which runBridgeWorld hands over a node. Both then open a link on that node with
 * createWorldLink. The exposed API, the media guard and the state of the window cross the link;
 * messages to the application cross the socket, encoded by the wire, and replies find their
 * promise by number.
 */
import type { Wire } from "./wire.ts";

// These functions reach pages as source text: none may use anything from outside itself.

type Callable = (...args: unknown[]) => unknown;
/**
 * The value has undefined wherever a function or promise stood; the references say what belongs
 * there.
 */
type Crossing = { value: unknown; references: Reference[] };
/**
 * The path leads from the root to the gap, and an empty one means the root itself. The id comes
 * from the sender's counter.
 */
type Reference = { path: (string | number)[]; kind: "function" | "promise"; id: number };

interface WorldLink {
  tell(subject: string, message: unknown): void;
  /**
   * Events are delivered at once and not stored, so a listener must be in place before the other
   * side tells.
   */
  hear(subject: string, listener: (message: unknown) => void): void;
}

/**
 * The bridge script and the page's own code live in separate worlds that share only the document.
 * Over a node that neither puts into the document, they exchange copies of values; functions and
 * promises cross as references.
 */
export function createWorldLink(node: EventTarget, here: string, there: string): WorldLink {
  // Carriers wait here between their offer and the crossing that names them.
  const arrived = new Map<number, EventTarget>();
  // Promises made for the other side's ids, until it reports how they settled.
  const promised = new Map<number, PromiseWithResolvers<unknown>>();
  // Counts functions, promises and calls of this side together. The other side may use the same
  // numbers: both maps hold only ids that came from there.
  let lastId = 0;

  const emit = (subject: string, detail: unknown): void => {
    // Events are named after their receiver, so what the bridge emits as "page:expose" is heard by
    // the page alone. The two sides must therefore pass here and there in opposite order.
    node.dispatchEvent(new CustomEvent(`${there}:${subject}`, { detail }));
  };
  const receive = (subject: string, listener: (detail: never) => void): void => {
    const onEvent = (event: Event) => listener((event as CustomEvent).detail as never);
    node.addEventListener(`${here}:${subject}`, onEvent);
  };

  // A function crosses as a node that carries calls to it. Both worlds and the node share one
  // garbage collection, which so sees when nobody holds the function any more.
  const offer = (id: number, callee: Callable): void => {
    const carrier = document.createElement("i");
    carrier.addEventListener("call", (event) => {
      const { detail } = event as CustomEvent<{ callId: number; args: Crossing } | null>;
      // Arguments that can't be copied between the worlds arrive as null. No answer is sent then,
      // and the caller throws its own error.
      if (!detail) return;
      let answer: unknown;
      try {
        answer = { result: pack(callee(...(unpack(detail.args) as unknown[]))) };
      } catch (error) {
        answer = { error };
      }
      // Dispatched while the caller's own dispatchEvent is still running, which is what makes
      // calls across the worlds synchronous.
      carrier.dispatchEvent(new CustomEvent(`answer-${detail.callId}`, { detail: answer }));
    });
    // The detail of a CustomEvent crosses as a copy, which a node can't do; relatedTarget hands
    // over the node itself, and detail has room for its number.
    const news = new MouseEvent(`${there}:offer`, { relatedTarget: carrier, detail: id });
    node.dispatchEvent(news);
  };
  node.addEventListener(`${here}:offer`, (event) => {
    const { detail, relatedTarget } = event as MouseEvent;
    if (relatedTarget) arrived.set(detail, relatedTarget);
  });

  // Copies a value and takes functions and promises out of it. As the first thing to cross, {
  // name: "a", save: f } becomes the value { name: "a", save: undefined } with one reference: path
  // ["save"], kind "function", id 1.
  const pack = (root: unknown): Crossing => {
    const references: Reference[] = [];
    const path: (string | number)[] = [];
    const refer = (kind: Reference["kind"]): number => {
      // The path is copied because the walk goes on changing the one array.
      references.push({ path: [...path], kind, id: ++lastId });
      return lastId;
    };
    const step = (key: string | number, value: unknown): unknown => {
      path.push(key);
      const packed = walk(value);
      path.pop();
      return packed;
    };
    const walk = (value: unknown): unknown => {
      if (typeof value === "function") {
        // The offer goes out during packing, so the carrier has arrived before the crossing that
        // refers to it.
        offer(refer("function"), value as Callable);
        return undefined;
      }
      if (value instanceof Promise) {
        const id = refer("promise");
        // These callbacks run after the current code, when the crossing with the id has already
        // been delivered and the other side has its promise ready.
        value.then(
          (result) => emit("settled", { id, result: pack(result) }),
          (error) => emit("settled", { id, error }),
        );
        return undefined;
      }
      if (Array.isArray(value)) return value.map((item, index) => step(index, item));
      // Other objects, such as a Date or a Uint8Array, are left whole to the browser's copying, so
      // functions inside them are not looked for.
      if (Object.prototype.toString.call(value) !== "[object Object]") return value;
      return Object.fromEntries(
        Object.entries(value as object).map(([key, item]) => [key, step(key, item)]),
      );
    };
    return { value: walk(root), references };
  };

  const revive = ({ kind, id }: Reference): unknown => {
    if (kind === "function") {
      const carrier = arrived.get(id);
      // From here on only the returned function holds the carrier on this side, so the two can be
      // collected together.
      arrived.delete(id);
      return (...args: unknown[]) => call(carrier, args);
    }
    const promise = Promise.withResolvers<unknown>();
    promised.set(id, promise);
    return promise.promise;
  };

  const unpack = (crossing: Crossing | null): unknown => {
    // null is what the browser delivers for a detail it could not copy.
    if (!crossing) throw new Error("An object could not be cloned.");
    let root = crossing.value;
    for (const reference of crossing.references) {
      // The path ["a", 0] splits into the last key 0 and the holder root.a, whose gap is then
      // filled. An empty path has no last key: the root itself is replaced.
      const last = reference.path.pop();
      if (last === undefined) {
        root = revive(reference);
        continue;
      }
      const holder = reference.path.reduce(
        (value, key) => (value as Record<string | number, unknown>)[key],
        root,
      );
      (holder as Record<string | number, unknown>)[last] = revive(reference);
    }
    return root;
  };

  const call = (carrier: EventTarget | undefined, args: unknown[]): unknown => {
    // Each call has its own number, so a function that is called again during a call gets its
    // answers apart.
    const callId = ++lastId;
    let answer: { result?: Crossing; error?: unknown } | null = null;
    const onAnswer = (event: Event) => (answer = (event as CustomEvent).detail);
    // Has to be added before the dispatch, during which the answer already comes.
    carrier?.addEventListener(`answer-${callId}`, onAnswer, { once: true });
    carrier?.dispatchEvent(new CustomEvent("call", { detail: { callId, args: pack(args) } }));
    const { result, error } = (answer ?? {}) as { result?: Crossing; error?: unknown };
    if (error !== undefined) throw error;
    // Even a function that returns undefined answers with a crossing, so a missing result means
    // that arguments or answer could not be copied.
    return unpack(result ?? null);
  };

  receive("settled", (detail: { id: number; result?: Crossing; error?: unknown }) => {
    const promise = promised.get(detail.id);
    promised.delete(detail.id);
    // A fulfilled promise brings a crossing, which is truthy even around 0 or undefined; without
    // one the promise was rejected.
    if (detail.result) promise?.resolve(unpack(detail.result));
    else promise?.reject(detail.error);
  });

  return {
    tell: (subject, message) => emit(subject, pack(message)),
    hear: (subject, listener) => receive(subject, (detail: Crossing) => listener(unpack(detail))),
  };
}

/** What the application grants of its display; nothing where it has no say in it. */
export type GrantedDisplay = { video: boolean; audio: boolean } | "unsupported" | null;

interface MediaGuard {
  /**
   * Both functions run in the bridge's world and reach the page over the link, as do the promises
   * they return.
   */
  mayUse(permission: string): Promise<boolean>;
  chooseDisplay(video: boolean, audio: boolean): Promise<GrantedDisplay>;
}

/** Runs in the page's own world, before its code. */
export function runPageWorld(createLink: typeof createWorldLink, secret: string): void {
  // The browser does not know where on the screen the page's window stands, nor that it may follow
  // the pointer: until the next press, all positions count from where it stood at the last one.
  const origin = { X: 0, Y: 0 };
  const noteOrigin = () => Object.assign(origin, { X: screenX, Y: screenY });
  // Listening in the capture phase notes the origin before the handlers of the page's elements
  // read a position.
  globalThis.addEventListener("pointerdown", noteOrigin, true);
  for (const axis of ["X", "Y"] as const) {
    Object.defineProperty(MouseEvent.prototype, `screen${axis}`, {
      get(this: MouseEvent) {
        // With the window at 200 during the press, a pointer at clientX 50 gives screenX 250, even
        // if the window has moved since. Before the first press the origin is 0.
        return this[`client${axis}`] + origin[axis];
      },
    });
  }
  // The headless browser takes every page for seen and focused.
  let view: WindowView = { hidden: false, focused: true };
  // The getters read view at each access, so replacing that object is enough to change what the
  // page sees.
  Object.defineProperty(Document.prototype, "hidden", { get: () => view.hidden });
  Object.defineProperty(Document.prototype, "visibilityState", {
    get: () => (view.hidden ? "hidden" : "visible"),
  });
  Document.prototype.hasFocus = () => view.focused;
  const deepFreeze = (value: unknown): unknown => {
    // Object.freeze throws on a typed array that has elements, so views of buffers stay as they
    // are. Functions are passed over too.
    if (value !== null && typeof value === "object" && !ArrayBuffer.isView(value)) {
      Object.values(value).forEach(deepFreeze);
      Object.freeze(value);
    }
    return value;
  };
  const guardMedia = ({ mayUse, chooseDisplay }: MediaGuard): void => {
    const devices = navigator.mediaDevices;
    // The browser leaves this undefined outside secure contexts, and the function then ends before
    // it replaces anything.
    if (!devices) return;
    // The originals are taken before they are replaced below. The new functions would otherwise
    // call themselves, and openLoopback would ask for a permission again.
    const openInput = devices.getUserMedia.bind(devices);
    const openDisplay = devices.getDisplayMedia.bind(devices);
    const requirePermission = async (permission: string): Promise<void> => {
      if (!(await mayUse(permission))) {
        throw new DOMException("Permission denied", "NotAllowedError");
      }
    };
    const { requestFullscreen } = Element.prototype;
    Element.prototype.requestFullscreen = async function (this: Element, options) {
      await requirePermission("fullscreen");
      return requestFullscreen.call(this, options);
    };
    devices.getUserMedia = async (wishes) => {
      await requirePermission("media");
      return openInput(wishes);
    };
    // The headless browser captures neither a screen nor what the computer plays: a picture of
    // nothing, and the sound of the device of that name, stand for them.
    const openLoopback = async (): Promise<MediaStream> => {
      const computer = (await devices.enumerateDevices()).find(
        ({ kind, label }) => kind === "audioinput" && label === "Computer",
      );
      if (!computer) return openDisplay({ audio: true });
      // Processing meant for voices would alter the sound that the computer plays.
      const raw = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
      // exact makes the request fail when the device is gone, instead of taking another one.
      return openInput({ audio: { deviceId: { exact: computer.deviceId }, ...raw } });
    };
    devices.getDisplayMedia = async ({ video = true, audio = false } = {}) => {
      await requirePermission("display-capture");
      // The wishes may be detailed constraints; only whether each was made is passed to the
      // application.
      const granted = await chooseDisplay(Boolean(video), Boolean(audio));
      if (granted === "unsupported") throw new DOMException("Not supported", "NotSupportedError");
      if (!granted) throw new DOMException("Permission denied", "NotAllowedError");
      const stream = new MediaStream();
      if (granted.video) {
        const canvas = document.createElement("canvas");
        canvas.getContext("2d");
        for (const track of canvas.captureStream().getVideoTracks()) stream.addTrack(track);
      }
      if (granted.audio) {
        const loopback = await openLoopback();
        // openLoopback may have captured a display to get its sound, and that picture would go on
        // being captured unused.
        for (const track of loopback.getVideoTracks()) track.stop();
        for (const track of loopback.getAudioTracks()) stream.addTrack(track);
      }
      return stream;
    };
  };
  const meet = (event: Event): void => {
    // Keeps the event, and with it the node, from listeners that come later.
    event.stopImmediatePropagation();
    const node = (event as MouseEvent).relatedTarget;
    if (!node) return;
    const link = createLink(node, "page", "bridge");
    link.hear("expose", (message) => {
      const { key, api } = message as { key: string; api: unknown };
      // Defined without writable or configurable, so the page can't replace the API, and exposing
      // the same key twice throws.
      Object.defineProperty(globalThis, key, { value: deepFreeze(api), enumerable: true });
    });
    link.hear("guard", (message) => guardMedia(message as MediaGuard));
    link.hear("window", (message) => {
      // The old state is kept so that events fire only for what changed. The new one is in place
      // before they do, so handlers already read it.
      const { hidden, focused } = view;
      view = message as WindowView;
      if (view.hidden !== hidden) {
        document.dispatchEvent(new Event("visibilitychange", { bubbles: true }));
      }
      if (view.focused !== focused) {
        globalThis.dispatchEvent(new FocusEvent(view.focused ? "focus" : "blur"));
      }
    });
  };
  // Served once: a later event with the same name opens no second link.
  globalThis.addEventListener(secret, meet, { once: true });
}

export interface BridgeSettings {
  secret: string;
  /**
   * The name of a global function that takes one JSON text; where it is absent, nothing is
   * announced.
   */
  announce: string;
  address: string;
  inSubFrames: boolean;
  process: { platform: string; arch: string; versions: Record<string, string | undefined> };
}

/** Messages of a page's socket; the first item names the kind. */
export type PageMessage =
  | ["send", string, unknown[]]
  | ["invoke", string, unknown[], number]
  | ["permission", string, number]
  | ["display-media", { video: boolean; audio: boolean }, number]
  | ["context-menu", object];
/**
 * The number in a reply or failure is the one that ended the page's invoke, permission or
 * display-media message.
 */
export type ShellMessage =
  | ["message", string, unknown[]]
  | ["reply", number, unknown]
  | ["failure", number, string]
  | ["window", WindowView];

/** What a page knows of its window. */
export interface WindowView {
  hidden: boolean;
  focused: boolean;
}

/** Runs the application's bridge script in a world of its own, before the page's code. */
export function runBridgeWorld(
  createLink: typeof createWorldLink,
  makeWire: () => Wire,
  settings: BridgeSettings,
  script: (require: Callable, module: object, exports: object, process: object) => void,
): void {
  // The browser's own error page gets no bridge.
  if (location.protocol === "chrome-error:") return;
  if (globalThis.top !== globalThis.self && !settings.inSubFrames) return;
  const announce = (globalThis as unknown as Record<string, (text: string) => void>)[
    settings.announce
  ];
  // Four random numbers joined by dashes contain no slash, so they stay one segment at the end of
  // the socket's address.
  const connection = Array.from(crypto.getRandomValues(new Uint32Array(4))).join("-");
  announce?.(JSON.stringify({ connection }));

  const node = document.createElement("i");
  const link = createLink(node, "bridge", "page");
  // dispatchEvent returns after the page's world has set up its listeners, so the messages told
  // below find them.
  dispatchEvent(new MouseEvent(settings.secret, { relatedTarget: node }));

  const wire = makeWire();
  const socket = new WebSocket(`${settings.address}/${connection}`);
  socket.binaryType = "arraybuffer";
  // Messages are encoded when they are posted, so arguments changed before the socket opens are
  // still sent as they were. They leave in the order of posting.
  const unsent: Uint8Array<ArrayBuffer>[] = [];
  const post = (message: PageMessage): void => {
    const bytes = wire.encode(message);
    if (socket.readyState === WebSocket.OPEN) socket.send(bytes);
    else unsent.push(bytes);
  };
  socket.onopen = () => {
    for (const bytes of unsent.splice(0)) socket.send(bytes);
  };

  const listeners = new Map<string, { listener: Callable; once: boolean }[]>();
  const replies = new Map<number, PromiseWithResolvers<unknown> & { channel: string }>();
  let lastId = 0;
  const remove = (channel: string, listener: Callable) => {
    // Takes out every registration of the listener on this channel. A new array is stored, so a
    // loop over the old one in onmessage skips nobody.
    const rest = (listeners.get(channel) ?? []).filter((entry) => entry.listener !== listener);
    listeners.set(channel, rest);
    return ipcRenderer;
  };
  const add = (channel: string, listener: Callable, once = false) => {
    listeners.set(channel, [...(listeners.get(channel) ?? []), { listener, once }]);
    return ipcRenderer;
  };
  // Numbers a request and keeps its promise. Invocations, permissions and display requests share
  // the counter, so a number alone identifies the reply.
  const expectReply = (channel: string): [number, Promise<unknown>] => {
    const reply = { ...Promise.withResolvers<unknown>(), channel };
    replies.set(++lastId, reply);
    return [lastId, reply.promise];
  };
  const ipcRenderer = {
    send: (channel: string, ...args: unknown[]) => post(["send", channel, args]),
    // Being async, it turns arguments that the wire fails to encode into a rejection instead of an
    // exception.
    invoke: async (channel: string, ...args: unknown[]) => {
      const [id, reply] = expectReply(channel);
      post(["invoke", channel, args, id]);
      return reply;
    },
    on: add,
    addListener: add,
    once: (channel: string, listener: Callable) => add(channel, listener, true),
    off: remove,
    removeListener: remove,
    removeAllListeners: (channel: string) => {
      listeners.delete(channel);
      return ipcRenderer;
    },
  };

  socket.onmessage = ({ data }) => {
    const message = wire.decode(new Uint8Array(data as ArrayBuffer)) as ShellMessage;
    if (message[0] === "message") {
      for (const { listener, once } of listeners.get(message[1]) ?? []) {
        // Removed before the call, so a listener that throws is still gone afterwards.
        if (once) remove(message[1], listener);
        listener({ sender: ipcRenderer, ports: [] }, ...message[2]);
      }
      return;
    }
    if (message[0] === "window") {
      link.tell("window", message[1]);
      return;
    }
    const reply = replies.get(message[1]);
    // A number is answered once; a reply to an unknown one is ignored.
    replies.delete(message[1]);
    if (message[0] === "reply") reply?.resolve(message[2]);
    else {
      // A failure "disk full" of the channel "save" reads "Error invoking remote method 'save':
      // disk full".
      const text = `Error invoking remote method '${reply?.channel}': ${message[2]}`;
      reply?.reject(new Error(text));
    }
  };

  // The headless browser grants every page what it asks for; the application may think otherwise.
  link.tell("guard", {
    mayUse: (permission: string) => {
      // The permission's name takes the place of the channel in the text of a failure.
      const [id, reply] = expectReply(permission);
      post(["permission", permission, id]);
      return reply;
    },
    chooseDisplay: (video: boolean, audio: boolean) => {
      const [id, reply] = expectReply("display-media");
      post(["display-media", { video, audio }, id]);
      return reply;
    },
  });

  addEventListener("contextmenu", (event) => {
    // The page's own handlers may still suppress the menu.
    setTimeout(() => {
      if (event.defaultPrevented) return;
      const target = event.target as HTMLElement;
      // The target may be a node without matches, such as the document.
      const isEditable = target.isContentEditable || target.matches?.("input, textarea") === true;
      const field = target as HTMLInputElement;
      // The selection of the document leaves out text selected inside a field, so it is cut from
      // the value: "hello" with 1 to 3 selected gives "el". Fields without a text selection, such
      // as checkboxes, have null there and use the document's.
      const selectionText =
        isEditable && typeof field.selectionStart === "number"
          ? field.value.slice(field.selectionStart, field.selectionEnd ?? 0)
          : String(getSelection() ?? "");
      const editFlags = {
        canUndo: isEditable,
        canRedo: isEditable,
        canCut: isEditable && selectionText !== "",
        canCopy: selectionText !== "",
        canPaste: isEditable,
        canDelete: isEditable && selectionText !== "",
        canSelectAll: true,
        canEditRichly: target.isContentEditable,
      };
      const { clientX: x, clientY: y } = event;
      post(["context-menu", { x, y, isEditable, selectionText, editFlags }]);
    });
  });

  const contextBridge = {
    exposeInMainWorld: (key: string, api: unknown) => link.tell("expose", { key, api }),
  };
  const electron = { contextBridge, ipcRenderer };
  const require = (name: unknown): unknown => {
    if (name === "electron" || name === "electron/renderer") return electron;
    throw new Error(`module not found: ${String(name)}`);
  };
  const module = { exports: {} };
  const processFacts = { ...settings.process, type: "renderer", sandboxed: true, env: {} };
  try {
    script(require, module, module.exports, processFacts);
  } catch (error) {
    // An error of the script is announced, with its stack where it has one, and not thrown on.
    announce?.(JSON.stringify({ failure: String((error as Error)?.stack ?? error) }));
  }
}
