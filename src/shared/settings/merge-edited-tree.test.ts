import { expect, it } from "vitest";
import { mergeEditedTree } from "./merge-edited-tree.ts";

it.each([
  ["two additions", "ab", "abX", "abY", "abXY"],
  ["the same addition", "ab", "abX", "Xab", "abX"],
  ["an addition and a removal", "ab", "abX", "b", "bX"],
  ["a removal and an addition", "ab", "b", "abY", "bY"],
  ["another order and an addition", "abc", "cba", "abcY", "cbaY"],
  ["a change of one item and nothing else", "abc", "aXc", "abc", "aXc"],
  ["a list that was emptied, and an addition", "ab", "", "abY", "Y"],
])("keeps both sides' %s", (_case, before, edited, now, merged) => {
  // Equal items are other objects when they come out of a file or over the wire.
  const list = (letters: string) => Array.from(letters, (pattern) => ({ pattern }));
  expect(mergeEditedTree(list(before), list(edited), list(now))).toEqual(list(merged));
});
