import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import type { AppConfig, CleanupReplaceRule } from "../../../../src/shared/settings/app-config.ts";
import { matchWholeWords, readWholeWords } from "../../../../src/shared/settings/whole-words.ts";
import type { SettingsSection } from "../settings-section.ts";

const EN_DASH = "\u2013";
const EM_DASH = "\u2014";
/** Older settings hold both dashes as one class, or as escapes. */
const STORED_DASHES = new Map([
  ["[\\u2013\\u2014]", [EN_DASH, EM_DASH]],
  ["\\u2013", [EN_DASH]],
  ["\\u2014", [EM_DASH]],
]);

export interface CleanupEditorRow {
  /** As the user sees it, without the marks of whole words. */
  pattern: string;
  replace: string;
  /** "gip" ignores case and keeps that of the replaced text. */
  flags: "g" | "gi" | "gip";
  wholeWord: boolean;
}

function toEditorReplaceRows(rule: CleanupReplaceRule): CleanupEditorRow[] {
  const { pattern, replace } = rule;
  const source = readWholeWords(pattern);
  const shown = source ?? pattern;
  const flags = rule.preserveCase ? "gip" : rule.flags === "gi" ? "gi" : "g";
  return (STORED_DASHES.get(shown) ?? [shown]).map((row) => ({
    pattern: row,
    replace,
    flags,
    wholeWord: source !== null,
  }));
}

function dedupeDashRows(rows: readonly CleanupEditorRow[]): CleanupEditorRow[] {
  const seen = new Set<string>();
  return rows.filter(({ pattern }) => {
    if (pattern !== EN_DASH && pattern !== EM_DASH) return true;
    return !seen.has(pattern) && seen.add(pattern);
  });
}

export function toStoredRule({
  pattern,
  replace,
  flags,
  wholeWord,
}: CleanupEditorRow): CleanupReplaceRule {
  const source = pattern.trim();
  return {
    // A blank pattern between two word edges would match every edge.
    pattern: wholeWord && source ? matchWholeWords(source) : source,
    replace,
    ...(flags === "gip" ? { flags: "gi", preserveCase: true } : { flags }),
  };
}

/** Other clients know more flags than the page: what it can't show was not changed by its user. */
function asPageSendsIt(rule: CleanupReplaceRule): CleanupReplaceRule {
  const sent = toEditorReplaceRows(rule).map(toStoredRule);
  return sent.find(({ pattern }) => pattern === rule.pattern) ?? rule;
}

function project({ cleanupRules }: AppConfig) {
  return {
    vocabularyHints: cleanupRules.vocabularyHints,
    otherInstructions: cleanupRules.otherInstructions,
    replaceRules: dedupeDashRows(cleanupRules.replace.flatMap(toEditorReplaceRows)),
  };
}

export type CleanupEditorDraft = ReturnType<typeof project>;

export const cleanupSection: SettingsSection<CleanupEditorDraft> = {
  project,
  save: ({ vocabularyHints, otherInstructions, replaceRules }, { cleanupRules }) =>
    bridge().saveCleanupRules({
      fillerWords: cleanupRules.fillerWords,
      fillerSoundPatterns: cleanupRules.fillerSoundPatterns,
      otherInstructions,
      vocabularyHints,
      replace: replaceRules.map(toStoredRule),
      editedFrom: { ...cleanupRules, replace: cleanupRules.replace.map(asPageSendsIt) },
    }),
};
