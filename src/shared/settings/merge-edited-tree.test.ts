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

it.each([
  ["changed on both sides", "a1 b1", "a2 b1", "a3 b1", "a2 b1"],
  ["changed on one side each", "a1 b1", "a1 b2", "a2 b1", "a2 b2"],
  ["deleted here and changed there", "a1 b1", "b1", "a2 b1", "b1"],
  ["changed here and deleted there", "a1 b1", "a2 b1", "b1", "a2 b1"],
  ["added on both sides", "a1", "a1 b1", "a1 b2", "a1 b1"],
  ["with the pattern of one that was added there", "a1", "a2", "a1 a3", "a2 a3"],
  ["with the pattern of one that was deleted here", "a1 a2", "a2", "a1 a3", "a3"],
])("knows a rule by its pattern: %s", (_case, before, edited, now, merged) => {
  const rules = (text: string) =>
    text.split(" ").map(([pattern, replace]) => ({ pattern, replace }));
  expect(mergeEditedTree(rules(before), rules(edited), rules(now))).toEqual(rules(merged));
});

it("knows a word in any letter case", () => {
  expect(mergeEditedTree(["ada"], ["Ada", "Byron"], ["ada", "byron"])).toEqual(["Ada", "Byron"]);
});
