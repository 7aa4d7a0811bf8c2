import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";

export interface PageSocket {
  /** The address that one page's bridge connects to; the token in it is known to no one else. */
  admit(token: string, onConnection: (connection: string, socket: WebSocket) => void): string;
  dismiss(token: string): void;
}

/** The road between pages and controller: a socket on the loopback address. */
export async function openPageSocket(): Promise<PageSocket> {
  const admitted = new Map<string, (connection: string, socket: WebSocket) => void>();
  const http = createServer((_, response) => response.writeHead(404).end());
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 0 });
  http.on("upgrade", (request, stream, head) => {
    const [, token = "", connection = ""] = (request.url ?? "").split("/");
    const onConnection = admitted.get(token);
    if (!onConnection) {
      stream.destroy();
      return;
    }
    sockets.handleUpgrade(request, stream, head, (socket) => onConnection(connection, socket));
  });
  await new Promise<void>((resolve) => http.listen(0, "127.0.0.1", resolve));
  http.unref();
  const { port } = http.address() as AddressInfo;
  return {
    admit(token, onConnection) {
      admitted.set(token, onConnection);
      return `ws://127.0.0.1:${port}/${token}`;
    },
    dismiss: (token) => void admitted.delete(token),
  };
}
