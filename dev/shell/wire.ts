/**
 * Turns a value into one message of header, JSON text and raw blocks, and back. Encoding walks the
 * value once, tagging what JSON can't express and setting byte memory aside in a list that belongs
 * to that call. Decoding cuts the blocks out first, because the tags in the text refer to them by
 * index. No state outlives a call.
 */
export interface Wire {
  encode(value: unknown): Uint8Array<ArrayBuffer>;
  decode(bytes: Uint8Array): unknown;
}

/**
 * Structured values as bytes, for a socket between a page and Node: absent and undefined stay
 * different, byte blocks travel raw.
 *
 * Pages get this function as source text, so it may use nothing from outside itself.
 */
export function createWire(): Wire {
  const refuse = (): never => {
    throw new Error("An object could not be cloned.");
  };
  const LENGTH_BYTES = 4;
  type Packed = null | string | number | boolean | Packed[] | { [key: string]: Packed };

  const encode = (root: unknown): Uint8Array<ArrayBuffer> => {
    const blocks: Uint8Array[] = [];
    // push returns the new length, so the first block gets index 0; the text holds only this
    // index.
    const block = (bytes: Uint8Array): number => blocks.push(bytes) - 1;
    const packRecord = (record: object): Packed =>
      Object.fromEntries(Object.entries(record).map(([key, value]) => [key, pack(value)]));

    // Every list in the text is a tag and its parts; plain records stand for themselves.
    const pack = (value: unknown): Packed => {
      if (value === null || typeof value === "string" || typeof value === "boolean") return value;
      if (value === undefined) return ["undefined"];
      if (typeof value === "number") {
        // JSON would write -0 as 0 and NaN or an infinity as null, so these go as strings that
        // Number reads back.
        if (Object.is(value, -0)) return ["number", "-0"];
        return Number.isFinite(value) ? value : ["number", String(value)];
      }
      if (typeof value === "bigint") return ["bigint", String(value)];
      if (typeof value !== "object") return refuse();
      if (Array.isArray(value)) {
        // Array.from also visits holes, and the in test tells them from a stored undefined. A real
        // array ["hole"] can't be mistaken for the marker, since it is packed as ["list", "hole"].
        return ["list", ...Array.from(value, (item, i) => (i in value ? pack(item) : ["hole"]))];
      }
      if (ArrayBuffer.isView(value)) {
        const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
        return ["view", Object.prototype.toString.call(value).slice(8, -1), block(bytes)];
      }
      switch (Object.prototype.toString.call(value)) {
        case "[object Object]":
          return packRecord(value);
        case "[object ArrayBuffer]":
          return ["buffer", block(new Uint8Array(value as ArrayBuffer))];
        case "[object Date]":
          // The time goes through pack because an invalid date holds NaN, which bare JSON would
          // lose.
          return ["date", pack((value as Date).getTime())];
        case "[object Map]":
          return ["map", pack([...(value as Map<unknown, unknown>)])];
        case "[object Set]":
          return ["set", pack([...(value as Set<unknown>)])];
        case "[object RegExp]":
          return ["pattern", (value as RegExp).source, (value as RegExp).flags];
        case "[object Error]": {
          const { name, message, stack } = value as Error;
          return ["error", name, message, stack ?? ""];
        }
        default:
          return refuse();
      }
    };

    const text = new TextEncoder().encode(JSON.stringify(pack(root)));
    // The header is the text length, the block count, then the length of each block. With 10 bytes
    // of text and blocks of 3 and 4 bytes it reads 10, 2, 3, 4, which is 16 bytes, and the message
    // has 33.
    const sizes = Uint32Array.of(text.length, blocks.length, ...blocks.map((b) => b.length));
    const parts = [new Uint8Array(sizes.buffer), text, ...blocks];
    const bytes = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
    let offset = 0;
    for (const part of parts) {
      bytes.set(part, offset);
      offset += part.length;
    }
    return bytes;
  };

  const decode = (bytes: Uint8Array): unknown => {
    const header = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    const sizeAt = (index: number): number => header.getUint32(index * LENGTH_BYTES, true);
    // For those sizes the text starts at (2 + 2) * 4 = 16 and the first block at 26.
    const textStart = (2 + sizeAt(1)) * LENGTH_BYTES;
    let offset = textStart + sizeAt(0);
    const text = new TextDecoder().decode(bytes.subarray(textStart, offset));
    // Copies, so that each block owns its memory and typed arrays find it aligned.
    const blocks = Array.from({ length: sizeAt(1) }, (_, index) => {
      // The calls share offset, so the blocks must be cut in index order.
      const start = offset;
      offset += sizeAt(2 + index);
      return new Uint8Array(bytes.subarray(start, offset)).buffer;
    });

    const unpack = (packed: Packed): unknown => {
      if (packed === null || typeof packed !== "object") return packed;
      if (!Array.isArray(packed)) {
        // fromEntries defines own properties, so a key "__proto__" stays a field and doesn't set
        // the prototype.
        return Object.fromEntries(Object.entries(packed).map(([k, value]) => [k, unpack(value)]));
      }
      const [tag, first = null, second = null, third = null] = packed;
      switch (tag) {
        case "undefined":
          return undefined;
        case "number":
          return Number(first);
        case "bigint":
          return BigInt(String(first));
        case "list": {
          // A slot that is never assigned stays a hole, while a packed undefined is assigned and
          // so exists.
          const list: unknown[] = new Array(packed.length - 1);
          packed.slice(1).forEach((item, index) => {
            if (!Array.isArray(item) || item[0] !== "hole") list[index] = unpack(item);
          });
          return list;
        }
        case "view": {
          const buffer = blocks[Number(second)];
          const View = (globalThis as Record<string, unknown>)[String(first)];
          return new (View as new (memory?: ArrayBuffer) => unknown)(buffer);
        }
        case "buffer":
          return blocks[Number(first)];
        case "date":
          return new Date(unpack(first) as number);
        case "map":
          return new Map(unpack(first) as [unknown, unknown][]);
        case "set":
          return new Set(unpack(first) as unknown[]);
        case "pattern":
          return new RegExp(String(first), String(second));
        case "error": {
          const error = new Error(String(second));
          // Assigned only when it differs, so a plain Error gets no name property of its own.
          if (error.name !== first) error.name = String(first);
          error.stack = String(third);
          return error;
        }
        default:
          throw new Error(`Unknown tag on the wire: ${String(tag)}`);
      }
    };
    return unpack(JSON.parse(text) as Packed);
  };

  return { encode, decode };
}
