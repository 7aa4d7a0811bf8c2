/*
 * Sends values through one encode and decode pair and checks that they come back strictly equal,
 * undefined fields included, that holes survive, and that values which can't be copied throw
 * instead of vanishing.
 */
import { expect, test } from "vitest";
import { createWire } from "./wire.ts";

const { encode, decode } = createWire();
/**
 * A view of bytes 1 to 3 of this array is sent, so the bytes around them would show if encode took
 * the whole buffer.
 */
const shared = new Uint8Array([9, 1, 2, 3, 4, 5, 6, 7, 8, 9]);

test.each([
  ["undefined slots and fields", [undefined, { a: undefined, b: null }, "ü€😀"]],
  ["numbers that JSON loses", [-0, Number.NaN, Infinity, -Infinity, 2n ** 70n]],
  ["typed arrays at odd offsets", ["x", new Float32Array([0.5, -1]), shared.subarray(1, 4)]],
  ["raw memory beside text", { block: new Uint8Array([1, 2]).buffer, text: "after" }],
  ["dates, maps and sets", [new Date(5), new Map([["k", new Set([1])]]), /a"b/gi]],
  ["keys with a meaning to the language", JSON.parse('{"__proto__": 1, "constructor": 2}')],
])("%s arrive as they were sent", (_, value) => {
  expect(decode(encode(value))).toStrictEqual(value);
});

test("a hole in a list stays a hole", () => {
  const list = new Array(3);
  list[1] = "x";
  expect(Object.keys(decode(encode(list)) as object)).toEqual(["1"]);
});

test.each([[() => {}], [Symbol("s")], [Promise.resolve()]])(
  "%s is refused, not dropped",
  (value) => {
    expect(() => encode({ value })).toThrow("could not be cloned");
  },
);
