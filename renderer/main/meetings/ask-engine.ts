import { callEngineCommand } from "../../../src/shared/engine/engine-client.ts";
import type {
  EngineCommandName,
  EngineCommands,
} from "../../../src/shared/engine/engine-commands.ts";

/** The engine's next snapshot shows what became of it, also when it failed. */
export function askEngine<Name extends EngineCommandName>(
  name: Name,
  ...args: Parameters<EngineCommands[Name]>
): void {
  callEngineCommand(name, ...args).catch(() => {});
}
