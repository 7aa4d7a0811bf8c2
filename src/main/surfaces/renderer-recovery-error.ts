/**
 * A health answer and the error that can carry one: whoever catches the error reads the last
 * answer to decide on a retry, or the list of surfaces to tell which pages failed.
 */
export interface RendererHealth {
  ok: boolean;
  reason?: string;
}

type RendererRecoveryErrorCode =
  "RENDERER_NOT_READY" | "RENDERER_RECOVERY_TIMEOUT" | "RENDERER_RECOVERY_FAILED";

export class RendererRecoveryError extends Error {
  readonly code: RendererRecoveryErrorCode;
  /** The last health answer. */
  readonly health: RendererHealth | undefined;
  readonly surfaces: readonly string[];

  constructor(
    code: RendererRecoveryErrorCode,
    message: string,
    details: { health?: RendererHealth; surfaces?: readonly string[] } = {},
  ) {
    super(message);
    this.name = "RendererRecoveryError";
    this.code = code;
    this.health = details.health;
    // Empty when the thrower names none, so a reader can join or loop without a check.
    this.surfaces = details.surfaces ?? [];
  }
}
