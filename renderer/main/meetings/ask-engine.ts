import type {
  EngineCommandName,
  EngineCommands,
} from "../../../src/shared/engine/engine-commands.ts";
import { callEngineCommand } from "../state/engine-client.ts";

/** The engine's next snapshot shows what became of it, also when it failed. */
export function askEngine<Name extends EngineCommandName>(
  name: Name,
  ...args: Parameters<EngineCommands[Name]>
): void {
  callEngineCommand(name, ...args).catch(() => {});
}
