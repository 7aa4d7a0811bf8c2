import path from "node:path";
import { fileURLToPath } from "node:url";
import type { BrowserWindow, IpcMain, WebContents, WebFrameMain } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import {
  type EventChannelName,
  getIpcDescriptor,
  type InvokeChannelName,
  type MessageOf,
  type PayloadOf,
  type ReplyOf,
  type RequestOf,
  type SendChannelName,
} from "../../shared/ipc/contract.ts";
import type { IpcDescriptor } from "../../shared/ipc/descriptor.ts";
import { type RendererSurface, SURFACE_PAGES } from "../../shared/ipc/surface-pages.ts";
import { createHealthProbe, type RendererHealthResult } from "./health-probe.ts";

export type { RendererHealthResult };
export { SURFACE_PAGES };

const IPC_SECURITY_ERROR = "Untrusted renderer.";
const MALFORMED_PAYLOAD_ERROR = "Malformed IPC payload.";

/** Where the pages come from while they are developed; a packaged application ignores it. */
export const RENDERER_ORIGIN_VARIABLE = "ELECTRON_RENDERER_URL";

/** What a listener learns of the page that sent the message. */
export interface IpcSender {
  readonly sender: WebContents;
  readonly senderFrame: WebFrameMain | null;
}

type IpcTarget = BrowserWindow | WebContents;
type MaybeTarget = IpcTarget | null | undefined;

type RendererWindows =
  | Partial<Record<RendererSurface, MaybeTarget>>
  | readonly { surface: string; window?: MaybeTarget; page?: MaybeTarget }[];

interface PageLocation {
  rendererOrigin?: string;
  rendererDistDir: string;
  isPackaged?: boolean;
}

interface IpcRegistryOptions extends PageLocation {
  ipcMain: Pick<IpcMain, "handle" | "on">;
  getRendererWindows: () => RendererWindows;
  logger?: Pick<Console, "warn" | "error">;
}

type Listener<Args extends readonly unknown[], Answer> = (
  sender: IpcSender,
  ...args: Args
) => Answer;

export interface IpcRegistry {
  handle<Channel extends InvokeChannelName>(
    channel: Channel,
    listener: Listener<RequestOf<Channel>, ReplyOf<Channel> | Promise<ReplyOf<Channel>>>,
  ): void;
  on<Channel extends SendChannelName>(
    channel: Channel,
    listener: Listener<MessageOf<Channel>, unknown>,
  ): void;
  /** Whether the event was handed to the page. */
  send<Channel extends EventChannelName>(
    target: MaybeTarget,
    channel: Channel,
    ...payload: [] | [PayloadOf<Channel>]
  ): boolean;
  /** Never rejects: a page that is gone or silent is an answer too. */
  requestRendererHealth(
    target: MaybeTarget,
    label: string,
    timeoutMs?: number,
  ): Promise<RendererHealthResult>;
  findKnownSurface(page: WebContents | null | undefined): RendererSurface | null;
}

const withoutTrailingSlashes = (text: string): string => text.trim().replace(/\/+$/, "");

function parseAddress(address: unknown): URL | null {
  return typeof address === "string" && URL.canParse(address) ? new URL(address) : null;
}

function isOnOrigin(page: URL, origin: URL | null): boolean {
  return (
    origin !== null &&
    page.protocol === origin.protocol &&
    page.host === origin.host &&
    [page, origin].every((address) => address.username === "" && address.password === "")
  );
}

function comparablePath(...parts: string[]): string {
  const resolved = path.resolve(...parts);
  return process.platform === "win32" ? resolved.toLowerCase() : resolved;
}

function localPathOf(address: URL): string | null {
  try {
    return comparablePath(fileURLToPath(address));
  } catch {
    return null;
  }
}

/** The surface whose own page lies at this address; null for every other address. */
export function getRendererSurfaceFromUrl(
  address: unknown,
  options: PageLocation & { expectedSurface?: RendererSurface },
): RendererSurface | null {
  const {
    rendererOrigin = process.env[RENDERER_ORIGIN_VARIABLE] ?? "",
    rendererDistDir,
    isPackaged = false,
    expectedSurface,
  } = options;
  const page = parseAddress(address);
  if (page?.search !== "" || page.hash !== "") return null;

  const origin = withoutTrailingSlashes(rendererOrigin);
  let isPageOf: (file: string) => boolean;
  if (!isPackaged && origin !== "") {
    if (!isOnOrigin(page, parseAddress(origin))) return null;
    isPageOf = (file) => page.pathname === `/${file}`;
  } else {
    const file = page.protocol === "file:" ? localPathOf(page) : null;
    if (file === null) return null;
    isPageOf = (candidate) => comparablePath(rendererDistDir, candidate) === file;
  }
  const entry = Object.entries(SURFACE_PAGES).find(([, file]) => isPageOf(file));
  const surface = (entry?.[0] ?? null) as RendererSurface | null;
  return expectedSurface && surface !== expectedSurface ? null : surface;
}

function pageOf(target: MaybeTarget): WebContents | null {
  if (!target) return null;
  // Asking a destroyed window for its page throws.
  if ("webContents" in target) return target.isDestroyed() ? null : target.webContents;
  return target;
}

function isLive(page: WebContents | null | undefined): page is WebContents {
  return !!page && Number.isInteger(page.id) && !page.isDestroyed();
}

function isSameNumber(a: unknown, b: unknown): boolean {
  return Number.isInteger(a) && a === b;
}

function isMainFrame(frame: WebFrameMain | null, page: WebContents): frame is WebFrameMain {
  if (!frame || frame.detached) return false;
  const { mainFrame } = page;
  return frame === mainFrame || isSameNumber(frame.frameTreeNodeId, mainFrame?.frameTreeNodeId);
}

const logText = (error: unknown): string =>
  error instanceof Error ? (error.stack ?? error.message) : String(error);

/**
 * The shell prints a handler's error with all its fields, and those may hold what the user said. Its
 * stack is left without its first line, which repeats the message as it once was.
 */
function bareError(error: unknown): Error {
  const bare = new Error(errorMessage(error));
  if (!(error instanceof Error)) return bare;
  bare.name = error.name;
  const frames = error.stack?.match(/^ {4}at .*$/gm)?.join("\n") ?? "";
  bare.stack = `${bare}\n${frames}`;
  return bare;
}

/** The controller's one gate to its pages: nothing is heard or sent but what the contract allows. */
export function createIpcRegistry(options: IpcRegistryOptions): IpcRegistry {
  const { ipcMain, getRendererWindows, logger = console } = options;
  if (typeof ipcMain?.handle !== "function" || typeof ipcMain.on !== "function") {
    throw new TypeError("createIpcRegistry requires the shell's message hub.");
  }
  if (typeof getRendererWindows !== "function") {
    throw new TypeError("createIpcRegistry requires a renderer-window seam.");
  }
  const registered = new Set<string>();

  function describe(channel: string, direction: "invoke" | "send" | "event"): IpcDescriptor {
    const descriptor = getIpcDescriptor(channel);
    if (!descriptor) throw new Error(`Unknown IPC channel '${channel}'.`);
    if (![descriptor.direction].flat().includes(direction)) {
      throw new Error(`IPC channel '${channel}' is not registered as ${direction}.`);
    }
    return descriptor;
  }

  function claim(channel: string, direction: "invoke" | "send", listener: unknown): IpcDescriptor {
    const descriptor = describe(channel, direction);
    const key = `${direction}:${channel}`;
    if (registered.has(key)) throw new Error(`Duplicate IPC registration '${channel}'.`);
    if (typeof listener !== "function") {
      throw new TypeError(`IPC listener for '${channel}' must be a function.`);
    }
    registered.add(key);
    return descriptor;
  }

  function knownPages(): { surface: string; page: WebContents | null }[] {
    const windows = getRendererWindows();
    const entries = Array.isArray(windows)
      ? (windows as Extract<RendererWindows, readonly unknown[]>)
      : Object.entries(windows).map(([surface, window]) => ({ surface, window }));
    return entries.map((entry) => ({
      surface: entry.surface,
      page: pageOf(entry.window ?? ("page" in entry ? entry.page : null)),
    }));
  }

  function findKnownSurface(page: WebContents | null | undefined): RendererSurface | null {
    if (!isLive(page)) return null;
    const entry = knownPages().find(
      (known) =>
        isLive(known.page) &&
        (known.page === page || isSameNumber(known.page.id, page.id)) &&
        Object.hasOwn(SURFACE_PAGES, known.surface),
    );
    return (entry?.surface ?? null) as RendererSurface | null;
  }

  // Worked out afresh for every message: a window may have navigated away since the last one.
  function assertTrusted({ sender, senderFrame }: IpcSender, descriptor: IpcDescriptor): void {
    const surface = findKnownSurface(sender);
    const isTrusted =
      surface !== null &&
      isMainFrame(senderFrame, sender) &&
      getRendererSurfaceFromUrl(senderFrame.url, options) === surface &&
      (descriptor.inboundSurfaces ?? descriptor.surfaces).includes(surface);
    if (!isTrusted) throw new Error(IPC_SECURITY_ERROR);
  }

  function assertValid(args: readonly unknown[], descriptor: IpcDescriptor): void {
    if (!descriptor.validate(args)) throw new TypeError(MALFORMED_PAYLOAD_ERROR);
  }

  const handle: IpcRegistry["handle"] = (channel, listener) => {
    const descriptor = claim(channel, "invoke", listener);
    ipcMain.handle(channel, async (event, ...args) => {
      assertTrusted(event, descriptor);
      assertValid(args, descriptor);
      try {
        return await listener(event, ...(args as unknown as RequestOf<typeof channel>));
      } catch (error) {
        throw bareError(error);
      }
    });
  };

  function mayPass(event: IpcSender, args: unknown[], channel: string, rule: IpcDescriptor) {
    try {
      assertTrusted(event, rule);
      assertValid(args, rule);
      return true;
    } catch (error) {
      const isSender = error instanceof Error && error.message === IPC_SECURITY_ERROR;
      const blocked = isSender ? "IPC sender" : "malformed IPC payload";
      logger.warn?.(`[security] blocked ${blocked} for ${channel}`);
      return false;
    }
  }

  const on: IpcRegistry["on"] = (channel, listener) => {
    const descriptor = claim(channel, "send", listener);
    const logFailure = (error: unknown) =>
      logger.error?.(`[ipc] listener failed for ${channel}: ${logText(error)}`);
    ipcMain.on(channel, (event, ...args) => {
      if (!mayPass(event, args, channel, descriptor)) return;
      try {
        // An unobserved rejection would end the controller.
        Promise.resolve(listener(event, ...(args as unknown as MessageOf<typeof channel>))).catch(
          logFailure,
        );
      } catch (error) {
        logFailure(error);
      }
    });
  };

  const send: IpcRegistry["send"] = (target, channel, ...payload) => {
    const descriptor = describe(channel, "event");
    const page = pageOf(target);
    const surface = findKnownSurface(page);
    if (!isLive(page) || surface === null) return false;
    if (!(descriptor.outboundSurfaces ?? descriptor.surfaces).includes(surface)) return false;
    try {
      assertValid(payload, descriptor);
      page.send(channel, ...payload);
      return true;
    } catch {
      logger.warn?.(`[security] blocked outbound IPC for ${channel}`);
      return false;
    }
  };

  const probe = createHealthProbe({
    findLivePage: (target: MaybeTarget) => {
      const page = pageOf(target);
      const surface = findKnownSurface(page);
      return page && surface ? { page, surface } : null;
    },
    send: (page, check) => send(page, "renderer-health-check", check),
  });
  on("renderer-health-response", ({ sender }, answer) => probe.receive(sender, answer));

  return Object.freeze({
    handle,
    on,
    send,
    requestRendererHealth: probe.request,
    findKnownSurface,
  });
}
