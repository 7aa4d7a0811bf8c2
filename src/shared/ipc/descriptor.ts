/*
 * Builds the frozen records that describe IPC channels: direction, renderer surfaces and arguments
 * validator. Each direction has its own builder, which falls back on boundedArgs when no validator
 * is passed. Type parameters tie the travelling types to a record for the compiler alone, so they
 * check nothing at run time.
 */
import type { RendererSurface } from "./surface-pages.ts";
import { type ArgumentsValidator, boundedArgs } from "./validators.ts";

type Surfaces = readonly RendererSurface[];

type IpcDirection = "invoke" | "send" | "event" | readonly ["send", "event"];

/** What the registry enforces for one channel. */
export interface IpcDescriptor {
  readonly direction: IpcDirection;
  readonly surfaces: Surfaces;
  /**
   * Only bidirectional fills this and outboundSurfaces; records from the other builders leave both
   * undefined.
   */
  readonly inboundSurfaces?: Surfaces;
  readonly outboundSurfaces?: Surfaces;
  readonly validate: ArgumentsValidator;
}

// The rows below also carry, as types only, what travels. `carries` never exists at run time.

interface InvokeChannel<Args extends readonly unknown[], Reply> extends IpcDescriptor {
  readonly direction: "invoke";
  readonly carries?: { request: Args; reply: Reply };
}

interface SendChannel<Args extends readonly unknown[]> extends IpcDescriptor {
  readonly direction: "send";
  readonly carries?: { message: Args };
}

interface EventChannel<Payload> extends IpcDescriptor {
  readonly direction: "event";
  readonly carries?: { payload: Payload };
}

interface BidirectionalChannel<Args extends readonly unknown[], Payload> extends IpcDescriptor {
  readonly direction: readonly ["send", "event"];
  readonly inboundSurfaces: Surfaces;
  readonly outboundSurfaces: Surfaces;
  readonly carries?: { message: Args; payload: Payload };
}

/**
 * No parameter mentions Args or Reply, so the arguments cannot reveal them; without explicit types
 * or a typed context they widen to unknown.
 */
export function invoke<Args extends readonly unknown[], Reply>(
  surfaces: Surfaces,
  validate: ArgumentsValidator = boundedArgs,
): InvokeChannel<Args, Reply> {
  return Object.freeze({ direction: "invoke", surfaces, validate });
}

export function send<Args extends readonly unknown[]>(
  surfaces: Surfaces,
  validate: ArgumentsValidator = boundedArgs,
): SendChannel<Args> {
  return Object.freeze({ direction: "send", surfaces, validate });
}

export function event<Payload>(
  surfaces: Surfaces,
  validate: ArgumentsValidator = boundedArgs,
): EventChannel<Payload> {
  return Object.freeze({ direction: "event", surfaces, validate });
}

export function bidirectional<Args extends readonly unknown[], Payload>(
  inboundSurfaces: Surfaces,
  outboundSurfaces: Surfaces,
  validate: ArgumentsValidator = boundedArgs,
): BidirectionalChannel<Args, Payload> {
  // Object.freeze is shallow, so the two arrays created here are frozen separately, while
  // inboundSurfaces and outboundSurfaces remain the caller's own arrays. The Set drops duplicates
  // in first-seen order: inbound [a, b] with outbound [b, c] gives surfaces [a, b, c].
  return Object.freeze({
    direction: Object.freeze(["send", "event"] as const),
    surfaces: Object.freeze([...new Set([...inboundSurfaces, ...outboundSurfaces])]),
    inboundSurfaces,
    outboundSurfaces,
    validate,
  });
}
