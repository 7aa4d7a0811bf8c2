import { app, type WebContents } from "electron";
import { WebSocket } from "ws";
import {
  CLIENT_PROTOCOL_VERSION,
  CLOUD_HEADERS,
  CLOUD_PATHS,
  REALTIME_CONNECT_TIMEOUT_MS,
} from "../../shared/cloud/protocol.ts";
import type { RealtimeSocketEvent } from "../../shared/ipc/contract.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { whenPageLeaves } from "../surfaces/page-departure.ts";
import { LONGEST_ANSWER_BYTES } from "./cloud-fetch.ts";
import { trustedRootsFor } from "./trusted-roots.ts";

type PageSockets = { sockets: Map<string, WebSocket>; stopWatching: () => void };

const NORMAL_CLOSE = 1000;
const ABNORMAL_CLOSE = 1006;

/** Holds the sockets of pages, which can neither set headers nor trust the system's own roots. */
export function registerRealtimeSocketHost({
  registry,
  getCloudBaseUrl,
}: {
  registry: Pick<IpcRegistry, "on" | "send">;
  getCloudBaseUrl: () => string;
}) {
  const pages = new Map<WebContents, PageSockets>();

  function closeSocketsFor(page: WebContents): void {
    const held = pages.get(page);
    if (!held) return;
    pages.delete(page);
    held.stopWatching();
    for (const socket of held.sockets.values()) socket.terminate();
  }

  function socketsOf(page: WebContents): Map<string, WebSocket> {
    const held = pages.get(page);
    if (held) return held.sockets;
    const sockets = new Map<string, WebSocket>();
    pages.set(page, {
      sockets,
      stopWatching: whenPageLeaves(page, () => closeSocketsFor(page)),
    });
    return sockets;
  }

  registry.on("realtime-socket-open", ({ sender: page }, { socketId, url }) => {
    const tell = (event: RealtimeSocketEvent) =>
      registry.send(page, "realtime-socket-event", event);
    const sockets = socketsOf(page);
    if (sockets.has(socketId) || !isRealtimeEndpoint(url, getCloudBaseUrl())) {
      tell({ socketId, type: "error" });
      const reason = "The address was refused.";
      tell({ socketId, type: "close", code: ABNORMAL_CLOSE, reason, wasClean: false });
      return;
    }
    const socket = connect(url);
    sockets.set(socketId, socket);
    const isCurrent = () => pages.get(page)?.sockets.get(socketId) === socket;
    socket.on("open", () => isCurrent() && tell({ socketId, type: "open" }));
    socket.on("message", (data: Buffer, isBinary) => {
      if (!isCurrent()) return;
      tell({ socketId, type: "message", data: isBinary ? new Uint8Array(data) : data.toString() });
    });
    socket.on("error", () => isCurrent() && tell({ socketId, type: "error" }));
    socket.on("close", (code, reason) => {
      if (!isCurrent()) return;
      sockets.delete(socketId);
      const wasClean = code !== ABNORMAL_CLOSE;
      tell({ socketId, type: "close", code, reason: reason.toString(), wasClean });
    });
  });

  registry.on("realtime-socket-send", ({ sender: page }, { socketId, data }) => {
    const socket = pages.get(page)?.sockets.get(socketId);
    if (socket?.readyState === WebSocket.OPEN) socket.send(data);
  });

  registry.on("realtime-socket-close", ({ sender: page }, { socketId, code, reason }) => {
    const socket = pages.get(page)?.sockets.get(socketId);
    // What a connection that was given up still has to send would hold up whatever replaces it.
    if (code === undefined) socket?.terminate();
    else socket?.close(sendableCloseCode(code), reason);
  });

  return {
    closeSocketsFor,
    openSocketCount: () =>
      [...pages.values()].reduce((count, { sockets }) => count + sockets.size, 0),
  };
}

function connect(address: string): WebSocket {
  return new WebSocket(address, {
    handshakeTimeout: REALTIME_CONNECT_TIMEOUT_MS,
    perMessageDeflate: false,
    maxPayload: LONGEST_ANSWER_BYTES,
    headers: {
      [CLOUD_HEADERS.platform]: "windows",
      [CLOUD_HEADERS.clientVersion]: app.getVersion(),
      [CLOUD_HEADERS.protocolVersion]: String(CLIENT_PROTOCOL_VERSION),
    },
    ...trustedRootsFor(address),
  });
}

function isRealtimeEndpoint(address: string, base: string): boolean {
  if (!URL.canParse(address) || !URL.canParse(base)) return false;
  const endpoint = new URL(CLOUD_PATHS.realtime, base);
  endpoint.protocol = endpoint.protocol === "https:" ? "wss:" : "ws:";
  return new URL(address).href === endpoint.href;
}

/** The protocol reserves the other codes; sending one throws. */
function sendableCloseCode(code: number): number {
  return code === NORMAL_CLOSE || (code >= 3000 && code <= 4999) ? code : NORMAL_CLOSE;
}
