import type { EngineCommandName } from "../engine/engine-commands.ts";
import type { EVENT_MEMBERS, REQUEST_MEMBERS, SEND_MEMBERS } from "./bridge-members.ts";
import type { MessageOf, PayloadOf, ReplyOf, RequestOf } from "./contract.ts";
import type { RendererSurface } from "./surface-pages.ts";

type Requests = typeof REQUEST_MEMBERS;
type Sends = typeof SEND_MEMBERS;
type Events = typeof EVENT_MEMBERS;

type PlainMembers = {
  [Member in keyof Requests]: (
    ...args: RequestOf<Requests[Member][0]>
  ) => Promise<ReplyOf<Requests[Member][0]>>;
} & { [Member in keyof Sends]: (...args: MessageOf<Sends[Member][0]>) => void } & {
  [Member in keyof Events]: (listener: (payload: PayloadOf<Events[Member]>) => void) => () => void;
};

type Size = { width: number; height: number };

/** Members that take something handier than what travels. */
interface ShapedMembers {
  invokeEngine(
    name: EngineCommandName,
    args?: readonly unknown[],
  ): Promise<ReplyOf<"engine-invoke">>;
  notifyStartupMilestone(stage: string, rendererElapsedMs: number): void;
  setOverlayWaveformLevel(level: number): void;
  overlaySetPosition(x: number, y: number): void;
  overlaySetSize(size: Size): void;
  overlayResizeEnd(size: Size): void;
  overlayPreviewSetTemporaryMode(mode: "compact" | "full"): void;
  panelSessionApplied(sessionId: number): void;
  setNativeHotkeyLatchState(mode?: string, reason?: string): void;
  /** Never rejects: a refused or failed request answers `success: false`. */
  overlayAction(
    ...args: RequestOf<"overlay-dispatch-action">
  ): Promise<ReplyOf<"overlay-dispatch-action">>;
}

/** The one object through which a page reaches the controller. */
export type PageBridge = Omit<PlainMembers, keyof ShapedMembers> &
  ShapedMembers & {
    readonly platform: string;
    /** Until a page names its surface here, it answers every health probe as unhealthy. */
    registerRendererHealth(surface: RendererSurface): void;
  };

declare global {
  var api: PageBridge;
}

export function bridge(): PageBridge {
  return globalThis.api;
}
