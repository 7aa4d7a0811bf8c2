import type {
  EngineCommandName,
  EngineCommands,
} from "../../../src/shared/engine/engine-commands.ts";
import type { EngineStatePatch } from "../../../src/shared/engine/engine-state.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";

type Listener = (patch: EngineStatePatch) => void;

const listeners = new Set<Listener>();
let cache: EngineStatePatch = {};
let isConnected = false;

/** Asks the engine page for something, and fails with its words when it refuses. */
export async function callEngineCommand<Name extends EngineCommandName>(
  name: Name,
  ...args: Parameters<EngineCommands[Name]>
): Promise<ReturnType<EngineCommands[Name]>> {
  const outcome = await bridge().invokeEngine(name, args);
  if (!outcome.ok) throw new Error(outcome.error || `Voice engine command '${name}' failed.`);
  return outcome.value as ReturnType<EngineCommands[Name]>;
}

function applyPatch(patch: EngineStatePatch): void {
  cache = patch.reset ? { ...patch } : { ...cache, ...patch };
  for (const listener of [...listeners]) listener(patch);
}

async function connect(): Promise<void> {
  isConnected = true;
  // Listening first: every patch that arrives before the answer is part of the answer.
  bridge().onEngineStateChanged(applyPatch);
  const state = await bridge().getEngineState();
  if (state) applyPatch(state);
}

/** The listener gets each patch as it arrives, and at once what this page knows already. */
export function subscribeEngineState(listener: Listener): () => void {
  listeners.add(listener);
  if (Object.keys(cache).length > 0) listener(cache);
  if (!isConnected) {
    connect().catch((error: unknown) => {
      console.warn("Voice engine state is not available:", errorMessage(error));
    });
  }
  return () => {
    listeners.delete(listener);
  };
}
