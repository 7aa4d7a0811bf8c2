/*
 * Runs the recoveries of one surface one at a time and holds them back when they bring nothing
 * stable. Whoever calls `recover` during a recovery shares its promise; otherwise `run` counts a
 * cycle, calls the injected function and resets the count on a stable result. After three cycles
 * without one, calls answer null until the cooldown is over. `markStable` lets an outside observer
 * reset the count as well.
 */
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { RendererRecoveryResult } from "./renderer-recovery.ts";

const MAX_RECOVERY_CYCLES = 3;
const CIRCUIT_COOLDOWN_MS = 10_000;

export interface RendererRecoveryOptions {
  forceReload?: boolean;
  healthOnly?: boolean;
}

interface RendererSurfaceSupervisorOptions {
  name: string;
  recover: (reason: string, options: RendererRecoveryOptions) => Promise<RendererRecoveryResult>;
  isStableResult: (result: RendererRecoveryResult) => boolean;
}

export type RendererSurfaceSupervisor = ReturnType<typeof createRendererSurfaceSupervisor>;

/** One recovery at a time, and a pause after too many that brought nothing. */
export function createRendererSurfaceSupervisor({
  name,
  recover,
  isStableResult,
}: RendererSurfaceSupervisorOptions) {
  let inFlight: Promise<RendererRecoveryResult> | null = null;
  let recoveryCycles = 0;
  let circuitOpenedAtMs = 0;

  const isCircuitOpen = () =>
    recoveryCycles >= MAX_RECOVERY_CYCLES && Date.now() - circuitOpenedAtMs < CIRCUIT_COOLDOWN_MS;
  const markStable = () => {
    recoveryCycles = 0;
    circuitOpenedAtMs = 0;
  };

  const run = async (
    reason: string,
    options: RendererRecoveryOptions,
  ): Promise<RendererRecoveryResult> => {
    if (isCircuitOpen()) {
      console.error("[renderer-supervisor] recovery circuit open", {
        name,
        reason,
        recoveryCycles,
      });
      return null;
    }
    // The cooldown has passed, so three new cycles are granted.
    if (recoveryCycles >= MAX_RECOVERY_CYCLES) markStable();
    recoveryCycles += 1;
    // Stamped before the attempt: the ten seconds run from the start of the third cycle, not from
    // its end.
    if (recoveryCycles >= MAX_RECOVERY_CYCLES) circuitOpenedAtMs = Date.now();
    try {
      const result = await recover(reason, options);
      if (isStableResult(result)) markStable();
      return result;
    } catch (error) {
      console.error("[renderer-supervisor] recovery failed", {
        name,
        reason,
        recoveryCycles,
        error: errorMessage(error),
      });
      return null;
    }
  };

  return {
    recover(
      reason: string,
      options: RendererRecoveryOptions = {},
    ): Promise<RendererRecoveryResult> {
      // A caller that joins gets the first caller's result; its own reason and options are
      // dropped, even `forceReload`.
      inFlight ??= run(reason, options).finally(() => {
        inFlight = null;
      });
      return inFlight;
    },
    markStable,
    isRecovering: () => inFlight !== null,
  };
}
