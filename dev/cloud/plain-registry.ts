/*
 * Replaces Electron's channels between pages and the main process with plain calls inside one
 * process. Handler modules install listeners through registry; invoke and post look them up in a
 * shared map and call them with a made-up event, and what the handlers send comes out through
 * onEvent.
 */
import { EventEmitter } from "node:events";
import type { WebContents } from "electron";
import type { IpcRegistry } from "../../src/main/ipc/registry.ts";
import type {
  EventChannelName,
  InvokeChannelName,
  MessageOf,
  PayloadOf,
  ReplyOf,
  RequestOf,
  SendChannelName,
} from "../../src/shared/ipc/contract.ts";

type Listener = (sender: unknown, ...args: unknown[]) => unknown;

/** The channels without pages: a test plays one page and calls what the handler modules installed. */
export function createPlainRegistry() {
  const listeners = new Map<string, Listener>();
  const events = new EventEmitter();
  // A bare emitter: handlers can listen to it, but the other methods of WebContents are not there.
  const page = new EventEmitter() as unknown as WebContents;
  // handle and on share one map, so a second listener for a channel replaces the first.
  const install = (channel: string, listener: Listener) => void listeners.set(channel, listener);
  const registry = {
    handle: install,
    on: install,
    send: (_target: unknown, channel: string, payload: unknown) => events.emit(channel, payload),
  } as unknown as IpcRegistry;

  function call(channel: string, args: unknown): unknown {
    const listener = listeners.get(channel);
    if (!listener) throw new Error(`Nobody handles '${channel}'.`);
    return listener({ sender: page, senderFrame: null }, ...(args as unknown[]));
  }
  return {
    registry,
    page,
    // Being async, it turns a missing handler into a rejected promise, whereas post throws at once
    // and drops what the listener returns.
    invoke: async <Channel extends InvokeChannelName>(
      channel: Channel,
      ...args: RequestOf<Channel>
    ) => (await call(channel, args)) as ReplyOf<Channel>,
    post: <Channel extends SendChannelName>(channel: Channel, ...args: MessageOf<Channel>) =>
      void call(channel, args),
    onEvent: <Channel extends EventChannelName>(
      channel: Channel,
      listener: (payload: PayloadOf<Channel>) => void,
    ) => void events.on(channel, listener),
  };
}
