import type { WebSocket } from "ws";

let lastFrameTreeNodeId = 0;

/** One frame of a page; it keeps its identity while documents come and go in it. */
export class ShellFrame {
  readonly frameTreeNodeId = ++lastFrameTreeNodeId;
  readonly parent: ShellFrame | null;
  readonly frames: ShellFrame[] = [];
  url = "";
  name = "";
  detached = false;
  /** The bridge of the document that stands in the frame now. */
  connection = "";
  socket: WebSocket | null = null;
  unsent: Uint8Array[] = [];

  constructor(parent: ShellFrame | null) {
    this.parent = parent;
    parent?.frames.push(this);
  }

  get top(): ShellFrame {
    return this.parent?.top ?? this;
  }

  get routingId(): number {
    return this.frameTreeNodeId;
  }

  get processId(): number {
    return this.top.frameTreeNodeId;
  }

  get origin(): string {
    return URL.canParse(this.url) ? new URL(this.url).origin : "null";
  }

  get framesInSubtree(): ShellFrame[] {
    return [this, ...this.frames.flatMap((frame) => frame.framesInSubtree)];
  }

  isDestroyed(): boolean {
    return this.detached;
  }

  /** Messages to a frame without a bridge are lost, as in the desktop shell. */
  post(bytes: Uint8Array): void {
    if (this.socket) this.socket.send(bytes);
    else if (this.connection) this.unsent.push(bytes);
  }

  forgetDocument(): void {
    this.socket?.terminate();
    this.socket = null;
    this.connection = "";
    this.unsent = [];
  }
}
