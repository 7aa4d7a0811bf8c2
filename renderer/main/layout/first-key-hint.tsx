import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { HOTKEY_MODIFIERS, parseHotkey } from "../../../src/shared/settings/hotkey-grammar.ts";
import { HintText } from "./texts.tsx";

/**
 * On some Linux desktops a menu opens as soon as the Win key goes down alone, and the menu would take
 * the text.
 */
export function FirstKeyHint({ shortcut }: { shortcut: string }) {
  const keys = parseHotkey(shortcut);
  const first = HOTKEY_MODIFIERS.find((key) => key !== "Meta" && keys.includes(key));
  if (bridge().platform !== "linux" || !first || !keys.includes("Meta")) return null;
  return <HintText>Press {first} first: the Win key alone may open a menu.</HintText>;
}
