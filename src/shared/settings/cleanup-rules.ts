export type CleanupReplaceRule = {
  /** The source of a regular expression, never escaped. */
  pattern: string;
  replace: string;
  flags: string;
  preserveCase?: true;
};

export type CleanupRules = {
  replace: CleanupReplaceRule[];
  fillerWords: string[];
  fillerSoundPatterns: string[];
  vocabularyHints: string[];
  otherInstructions: string;
};
