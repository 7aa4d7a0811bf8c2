import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import type { CleanupReplaceRule } from "../../../../src/shared/settings/app-config.ts";
import { normalizeVocabularyHints } from "../../../../src/shared/settings/cleanup-rules.ts";
import type { SettingsSection } from "../settings-section.ts";
import type { CleanupEditorDraft, CleanupEditorRow } from "../settings-ui-store.ts";

const MAX_INSTRUCTIONS_CHARS = 2000;
const WORD_EDGE = "\\b";
const EN_DASH = "\u2013";
const EM_DASH = "\u2014";
/** Older settings hold both dashes as one class, or as escapes. */
const STORED_DASHES = new Map([
  ["[\\u2013\\u2014]", [EN_DASH, EM_DASH]],
  ["\\u2013", [EN_DASH]],
  ["\\u2014", [EM_DASH]],
]);

const clampInstructions = (text: string) => text.trim().slice(0, MAX_INSTRUCTIONS_CHARS);

function toEditorReplaceRows(rule: CleanupReplaceRule): CleanupEditorRow[] {
  const { pattern, replace } = rule;
  const wholeWord =
    pattern.length > 2 * WORD_EDGE.length &&
    pattern.startsWith(WORD_EDGE) &&
    pattern.endsWith(WORD_EDGE);
  const shown = wholeWord ? pattern.slice(WORD_EDGE.length, -WORD_EDGE.length) : pattern;
  const flags = rule.preserveCase ? "gip" : rule.flags === "gi" ? "gi" : "g";
  return (STORED_DASHES.get(shown) ?? [shown]).map((row) => ({
    pattern: row,
    replace,
    flags,
    wholeWord,
  }));
}

function dedupeDashRows(rows: readonly CleanupEditorRow[]): CleanupEditorRow[] {
  const seen = new Set<string>();
  return rows.filter(({ pattern }) => {
    if (pattern !== EN_DASH && pattern !== EM_DASH) return true;
    return !seen.has(pattern) && seen.add(pattern);
  });
}

function toStoredRule({
  pattern,
  replace,
  flags,
  wholeWord,
}: CleanupEditorRow): CleanupReplaceRule {
  const source = pattern.trim();
  return {
    // A blank pattern between two word edges would match every edge.
    pattern: wholeWord && source ? WORD_EDGE + source + WORD_EDGE : source,
    replace,
    ...(flags === "gip" ? { flags: "gi", preserveCase: true } : { flags }),
  };
}

const parseWordListText = (text: string): string[] =>
  normalizeVocabularyHints(text.split(/[\r\n,]+/));

export const cleanupSection: SettingsSection<CleanupEditorDraft> = {
  project: ({ cleanupRules }) => ({
    vocabularyHintsText: cleanupRules.vocabularyHints.join(", "),
    otherInstructions: clampInstructions(cleanupRules.otherInstructions),
    replaceRules: dedupeDashRows(cleanupRules.replace.flatMap(toEditorReplaceRows)),
  }),
  save: (draft, { cleanupRules }) =>
    bridge().saveCleanupRules({
      fillerWords: cleanupRules.fillerWords,
      fillerSoundPatterns: cleanupRules.fillerSoundPatterns,
      otherInstructions: clampInstructions(draft.otherInstructions),
      vocabularyHints: parseWordListText(draft.vocabularyHintsText),
      replace: draft.replaceRules.map(toStoredRule),
    }),
};
