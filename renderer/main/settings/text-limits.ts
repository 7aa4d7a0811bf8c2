import {
  MAX_REPLACE_RULES,
  MAX_VOCABULARY_HINT_CHARS,
  MAX_VOCABULARY_HINTS,
} from "../../../src/shared/settings/cleanup-rules.ts";
import {
  REPLACE_RULE_TEXT_MAX,
  USER_CONTEXT_FIELD_MAX,
} from "../../../src/shared/settings/config-normalize.ts";
import { type CleanupEditorRow, toStoredRule } from "./sections/cleanup-section.ts";

// What can't be kept whole is not saved at all: each function says what to mend, or nothing.

function findLength(length: number, max: number): string {
  return length > max ? `Shorten this text to ${max} characters, then save.` : "";
}

export const findLongText = (text: string): string =>
  findLength(text.trim().length, USER_CONTEXT_FIELD_MAX);

function findSurplus(count: number, max: number, what: string): string {
  return count > max ? `Tovrin can keep ${max} ${what}. Remove ${count - max}, then save.` : "";
}

export function findWordsFault(words: readonly string[]): string {
  const distinct = new Set(words.map((word) => word.toLowerCase()));
  const surplus = findSurplus(distinct.size, MAX_VOCABULARY_HINTS, "custom words");
  const isLong = words.some((word) => word.length > MAX_VOCABULARY_HINT_CHARS);
  return surplus || !isLong
    ? surplus
    : `Remove what is longer than ${MAX_VOCABULARY_HINT_CHARS} characters, then save.`;
}

export const findRulesSurplus = (rules: readonly CleanupEditorRow[]): string =>
  findSurplus(rules.length, MAX_REPLACE_RULES, "replace rules");

export const ruleFieldId = (index: number, field: string) => `cleanup-rule-${index}-${field}`;

/** By the field that is to be mended. */
export function findRuleFaults(rule: CleanupEditorRow): { pattern: string; replace: string } {
  const { pattern, replace } = toStoredRule(rule);
  const isLost = !pattern && replace !== "";
  return {
    pattern: isLost
      ? "Enter what is to be replaced, then save."
      : findLength(pattern.length, REPLACE_RULE_TEXT_MAX),
    replace: findLength(replace.length, REPLACE_RULE_TEXT_MAX),
  };
}
