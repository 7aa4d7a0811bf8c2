import { type DerivedHotkeys, deriveHotkeys } from "./derived-hotkeys.ts";
import { useRuntimeStateField } from "./runtime-state.ts";

/** The shortcuts that are in force; null until the settings are known. */
export function useShortcuts(): DerivedHotkeys | null {
  const config = useRuntimeStateField("config");
  return config && deriveHotkeys(config.app);
}
