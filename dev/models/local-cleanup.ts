import { existsSync } from "node:fs";
import { type Lint, LocalLinter } from "harper.js";
import { binary } from "harper.js/binary";
import { answerLines } from "./answer-lines.ts";

// Stands in for the helper program with the cleanup model: a grammar checker, of which only what
// speech needs is taken. Its guesses at misspelt words would put other words in people's mouths.
const RULES = [
  "CapitalizePersonalPronouns",
  "FillerWords",
  "RepeatedWords",
  "SentenceCapitalization",
];
const SPELLING = "SpellCheck";
/** Taking a filler away uncovers the next word, which may want a capital. */
const MAX_PASSES = 3;

let linter: LocalLinter | null = null;

async function load(): Promise<LocalLinter> {
  const loaded = new LocalLinter({ binary });
  await loaded.setup();
  const rules = Object.keys(await loaded.getLintConfig());
  const isWanted = (rule: string) => rule === SPELLING || RULES.includes(rule);
  await loaded.setLintConfig(Object.fromEntries(rules.map((rule) => [rule, isWanted(rule)])));
  return loaded;
}

function chooseSuggestion(rule: string, lint: Lint) {
  const suggestions = lint.suggestions();
  if (rule !== SPELLING) return suggestions[0];
  // Names of days and places come in small letters from the recogniser.
  const written = lint.get_problem_text();
  return suggestions.find((other) => other.get_replacement_text().toLowerCase() === written);
}

async function correct(checker: LocalLinter, text: string): Promise<string> {
  const found = Object.entries(await checker.organizedLints(text, { language: "plaintext" }))
    .flatMap(([rule, lints]) => lints.map((lint) => ({ lint, fix: chooseSuggestion(rule, lint) })))
    // From the end, so that the places of the others stay right.
    .sort((one, other) => other.lint.span().start - one.lint.span().start);
  let corrected = text;
  for (const { lint, fix } of found) {
    if (fix) corrected = await checker.applySuggestion(corrected, lint, fix);
  }
  return corrected;
}

answerLines({
  async cleanup_load({ modelPath }) {
    if (!existsSync(String(modelPath))) throw new Error("The model file is missing.");
    linter ??= await load();
    return {};
  },
  async cleanup_text({ text }) {
    if (!linter) throw new Error("No model is loaded.");
    let cleaned = String(text);
    for (let pass = 0; pass < MAX_PASSES; pass += 1) cleaned = await correct(linter, cleaned);
    return { text: cleaned.trim(), diagnostics: { model: "grammar-checker" } };
  },
});
