interface KeyFacts {
  code: string;
  key: string;
  /** What the key writes, if anything. */
  text?: string;
  windowsVirtualKeyCode: number;
  location?: number;
}

const NAMED: Readonly<Record<string, readonly [key: string, virtualKey: number, text?: string]>> = {
  Enter: ["Enter", 13, "\r"],
  Space: [" ", 32, " "],
  Tab: ["Tab", 9],
  Escape: ["Escape", 27],
  Backspace: ["Backspace", 8],
  Delete: ["Delete", 46],
  Home: ["Home", 36],
  End: ["End", 35],
  PageUp: ["PageUp", 33],
  PageDown: ["PageDown", 34],
  ArrowLeft: ["ArrowLeft", 37],
  ArrowUp: ["ArrowUp", 38],
  ArrowRight: ["ArrowRight", 39],
  ArrowDown: ["ArrowDown", 40],
  PrintScreen: ["PrintScreen", 44],
  CapsLock: ["CapsLock", 20],
  ContextMenu: ["ContextMenu", 93],
};
/** Their bits are the browser's. */
const MODIFIERS: Readonly<Record<string, readonly [key: string, virtualKey: number, bit: number]>> =
  {
    Alt: ["Alt", 18, 1],
    Control: ["Control", 17, 2],
    Meta: ["Meta", 91, 4],
    Shift: ["Shift", 16, 8],
  };
const SHIFT_BIT = 8;
/** Each with what it writes, alone and with Shift, and its number. */
const SIGNS: Readonly<
  Record<string, readonly [plain: string, shifted: string, virtualKey: number]>
> = {
  Minus: ["-", "_", 189],
  Equal: ["=", "+", 187],
  BracketLeft: ["[", "{", 219],
  BracketRight: ["]", "}", 221],
  Backslash: ["\\", "|", 220],
  Semicolon: [";", ":", 186],
  Quote: ["'", '"', 222],
  Backquote: ["`", "~", 192],
  Comma: [",", "<", 188],
  Period: [".", ">", 190],
  Slash: ["/", "?", 191],
};
const SHIFTED_DIGITS = ")!@#$%^&*(";

const modifierOf = (code: string) => MODIFIERS[code.replace(/(?:Left|Right)$/, "")];

/** The bits of all modifiers among the keys that are down. */
export const modifierBits = (codes: Iterable<string>): number =>
  [...codes].reduce((bits, code) => bits | (modifierOf(code)?.[2] ?? 0), 0);

/** What a page is told of a key that is named by its place on a US keyboard. */
export function describeKey(code: string, modifiers: number): KeyFacts {
  const isShifted = (modifiers & SHIFT_BIT) !== 0;
  const modifier = modifierOf(code);
  if (modifier) {
    const [key, windowsVirtualKeyCode] = modifier;
    return { code, key, windowsVirtualKeyCode, location: code.endsWith("Right") ? 2 : 1 };
  }
  const writing = (text: string, windowsVirtualKeyCode: number): KeyFacts =>
    // With Ctrl, Alt or Meta a key gives a command and writes nothing.
    (modifiers & ~SHIFT_BIT) === 0
      ? { code, key: text, text, windowsVirtualKeyCode }
      : { code, key: text, windowsVirtualKeyCode };
  const letter = /^Key([A-Z])$/.exec(code)?.[1];
  if (letter) return writing(isShifted ? letter : letter.toLowerCase(), letter.charCodeAt(0));
  const digit = /^Digit(\d)$/.exec(code)?.[1];
  if (digit) {
    const text = isShifted ? (SHIFTED_DIGITS[Number(digit)] ?? digit) : digit;
    return writing(text, digit.charCodeAt(0));
  }
  const sign = SIGNS[code];
  if (sign) return writing(sign[isShifted ? 1 : 0], sign[2]);
  const functionKey = /^F(\d+)$/.exec(code)?.[1];
  if (functionKey) return { code, key: code, windowsVirtualKeyCode: 111 + Number(functionKey) };
  const named = NAMED[code];
  if (!named) throw new Error(`There is no key ${code} on a US keyboard.`);
  const [key, windowsVirtualKeyCode, text] = named;
  return { code, key, windowsVirtualKeyCode, ...(text ? { text } : {}) };
}
