import { trimmed } from "../trimmed.ts";

const NAME_SEPARATOR = " - ";

/** A window's source is named "Title - Application"; either may be all there is. */
export function splitSourceName(name: string): { appName: string; windowTitle: string } {
  const parts = name.split(NAME_SEPARATOR).map(trimmed).filter(Boolean);
  const appName = parts.length > 1 ? parts.pop() : undefined;
  if (!appName) return { appName: trimmed(name), windowTitle: trimmed(name) };
  return { appName, windowTitle: parts.join(NAME_SEPARATOR) };
}
