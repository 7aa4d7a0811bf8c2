/*
 * Checks that a typed pattern survives being wrapped in word edges and read back, and what the
 * wrapped pattern hits.
 */
import { expect, it } from "vitest";
import { matchWholeWords, readWholeWords } from "./whole-words.ts";

it.each([
  ["cat", "\\bcat\\b"],
  ["cat|dog", "\\b(?:cat|dog)\\b"],
  ["cats?|(?:big )?dogs?", "\\b(?:cats?|(?:big )?dogs?)\\b"],
  ["(cat|dog)", "\\b(cat|dog)\\b"],
  ["(?:a|b)c(?:d|e)", "\\b(?:a|b)c(?:d|e)\\b"],
  ["either\\|or", "\\beither\\|or\\b"],
  ["[|(]x", "\\b[|(]x\\b"],
])("shows %j as it was typed, and stores it as %j", (source, pattern) => {
  expect(matchWholeWords(source)).toBe(pattern);
  expect(readWholeWords(pattern)).toBe(source);
});

it("hits no parts of words, and takes no other pattern for whole words", () => {
  // "category" stays, since no word edge follows its "cat".
  const pets = new RegExp(matchWholeWords("cat|dog"), "g");
  expect("A category for a dog".replace(pets, "pet")).toBe("A category for a pet");
  // The last one has two edges with nothing between them, so there is no source to give back.
  expect(["cat", "\\bcat", "\\b\\b"].map(readWholeWords)).toEqual([null, null, null]);
});
