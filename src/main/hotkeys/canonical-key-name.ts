const KEY_ALIASES: Record<string, string> = {
  control: "Ctrl",
  ctrl: "Ctrl",
  controlleft: "Ctrl",
  controlright: "Ctrl",
  option: "Alt",
  alt: "Alt",
  altgr: "Alt",
  command: "Meta",
  cmd: "Meta",
  super: "Meta",
  meta: "Meta",
  metaleft: "Meta",
  metaright: "Meta",
  shiftleft: "Shift",
  shiftright: "Shift",
  escape: "Escape",
  esc: "Escape",
  return: "Enter",
  enter: "Enter",
  backquote: "`",
  backslash: "\\",
  intlbackslash: "\\",
  comma: ",",
  dot: ".",
  equal: "=",
  leftbracket: "[",
  minus: "-",
  quote: "'",
  rightbracket: "]",
  semicolon: ";",
  slash: "/",
};

/** One name for each key, whether the settings or the key listener name it. Empty: no key. */
export function canonicalKeyName(value: unknown): string {
  if (typeof value !== "string") return "";
  if (value === " ") return "Space";
  const name = value.trim();
  const lowerCase = name.toLowerCase();
  if (Object.hasOwn(KEY_ALIASES, lowerCase)) return KEY_ALIASES[lowerCase] ?? "";
  return name.charAt(0).toUpperCase() + name.slice(1);
}

export function acceleratorToCanonicalKeys(accelerator: unknown): string[] {
  if (typeof accelerator !== "string") return [];
  return [...new Set(accelerator.split("+").map(canonicalKeyName).filter(Boolean))];
}
