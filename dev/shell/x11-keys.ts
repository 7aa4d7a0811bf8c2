import { connect, type Socket } from "node:net";

// The few requests of the X11 protocol that take a key from all other programs. The server itself
// sees to it that a shortcut is heard with exactly its modifiers only.

const OPCODE = { grabKey: 33, ungrabKey: 34, getKeyboardMapping: 101 } as const;
const REPLY = 1;
const KEY_PRESS = 2;
const MAPPING_NOTIFY = 34;
const EVENT_SIZE = 32;
const ASYNCHRONOUS = 1;

const MODIFIERS: Readonly<Record<string, number>> = { Shift: 1, Ctrl: 4, Alt: 8, Super: 64 };
const MODIFIER_BITS = 1 | 4 | 8 | 64;
/** Caps Lock and Num Lock, on and off. */
const LOCKS = [0, 2, 16, 18];
/** All other keys mean what they write. */
const KEYSYMS: Readonly<Record<string, number>> = { Escape: 0xff1b };

interface Keyboard {
  socket: Socket;
  root: number;
  firstKeycode: number;
  /** What each key means, by itself and with modifiers. */
  keysyms: number[][];
}

function connectTo(display: string): Socket {
  return connect(`/tmp/.X11-unix/X${display.replace(/^:|\..*$/g, "")}`);
}

/** The first message has a form of its own. */
function readMessages(socket: Socket, onMessage: (message: Buffer) => void): void {
  let unread = Buffer.alloc(0);
  let isSetUp = false;
  const measure = () => {
    if (!isSetUp) return unread.length < 8 ? Infinity : 8 + unread.readUInt16LE(6) * 4;
    if (unread.length < EVENT_SIZE) return Infinity;
    return unread[0] === REPLY ? EVENT_SIZE + unread.readUInt32LE(4) * 4 : EVENT_SIZE;
  };
  socket.on("data", (bytes: Buffer) => {
    unread = Buffer.concat([unread, bytes]);
    for (let length = measure(); length <= unread.length; length = measure()) {
      const message = unread.subarray(0, length);
      unread = unread.subarray(length);
      isSetUp = true;
      onMessage(message);
    }
  });
}

export function openKeyboard(
  display: string,
  onPress: (keysym: number, modifiers: number) => void,
): Promise<Keyboard> {
  const socket = connectTo(display);
  socket.unref();
  const { promise, resolve, reject } = Promise.withResolvers<Keyboard>();
  socket.on("error", reject);
  const keyboard: Keyboard = { socket, root: 0, firstKeycode: 0, keysyms: [] };
  let keyCount = 0;

  function askForMeanings(): void {
    const { firstKeycode } = keyboard;
    socket.write(Buffer.from([OPCODE.getKeyboardMapping, 0, 2, 0, firstKeycode, keyCount, 0, 0]));
  }

  function setUp(answer: Buffer): void {
    if (answer[0] !== 1) {
      reject(new Error("The display lets nobody in."));
      return;
    }
    const vendorLength = Math.ceil(answer.readUInt16LE(24) / 4) * 4;
    const formatCount = answer.readUInt8(29);
    keyboard.root = answer.readUInt32LE(40 + vendorLength + formatCount * 8);
    keyboard.firstKeycode = answer.readUInt8(34);
    keyCount = answer.readUInt8(35) - keyboard.firstKeycode + 1;
    askForMeanings();
  }

  readMessages(socket, (message) => {
    if (keyboard.root === 0) setUp(message);
    else if (message[0] === MAPPING_NOTIFY) askForMeanings();
    else if (message[0] === REPLY) {
      const perKey = message.readUInt8(1);
      keyboard.keysyms = Array.from({ length: keyCount }, (_, key) =>
        Array.from({ length: perKey }, (_, level) =>
          message.readUInt32LE(EVENT_SIZE + (key * perKey + level) * 4),
        ),
      );
      resolve(keyboard);
    } else if (message[0] === KEY_PRESS) {
      const [keysym = 0] = keyboard.keysyms[message.readUInt8(1) - keyboard.firstKeycode] ?? [];
      onPress(keysym, message.readUInt16LE(28) & MODIFIER_BITS);
    }
  });
  const littleEndian = "l".charCodeAt(0);
  socket.write(Buffer.from([littleEndian, 0, 11, 0, 0, 0, 0, 0, 0, 0, 0, 0]));
  return promise;
}

/** "Ctrl+`": which key, and which modifiers. */
export function readAccelerator(accelerator: string): { keysym: number; modifiers: number } {
  const names = accelerator.split("+");
  const key = names.pop() ?? "";
  const modifiers = names.reduce((bits, name) => bits | (MODIFIERS[name] ?? 0), 0);
  return { keysym: KEYSYMS[key] ?? key.toLowerCase().charCodeAt(0), modifiers };
}

/** Which key has this meaning, if need be with modifiers. 0 stands for all keys. */
function findKeycode({ firstKeycode, keysyms }: Keyboard, keysym: number): number {
  for (const level of keysyms[0]?.keys() ?? []) {
    const index = keysyms.findIndex((meanings) => meanings[level] === keysym);
    if (index >= 0) return firstKeycode + index;
  }
  return 0;
}

function request(keyboard: Keyboard, accelerator: string, isGrab: boolean): void {
  const { keysym, modifiers } = readAccelerator(accelerator);
  // As careless as the real shell: where the keyboard lacks the key, it takes all of them.
  const keycode = findKeycode(keyboard, keysym);
  for (const lock of LOCKS) {
    const bytes = Buffer.alloc(isGrab ? 16 : 12);
    bytes.writeUInt8(isGrab ? OPCODE.grabKey : OPCODE.ungrabKey, 0);
    bytes.writeUInt8(isGrab ? 0 : keycode, 1);
    bytes.writeUInt16LE(bytes.length / 4, 2);
    bytes.writeUInt32LE(keyboard.root, 4);
    bytes.writeUInt16LE(modifiers | lock, 8);
    if (isGrab) bytes.set([keycode, ASYNCHRONOUS, ASYNCHRONOUS], 10);
    keyboard.socket.write(bytes);
  }
}

export const takeKey = (keyboard: Keyboard, accelerator: string) =>
  request(keyboard, accelerator, true);
export const returnKey = (keyboard: Keyboard, accelerator: string) =>
  request(keyboard, accelerator, false);
