import {
  applyCleanupRulesLocally,
  type CleanupRules,
  DEFAULT_CLEANUP_RULES,
} from "../../../src/shared/settings/cleanup-rules.ts";
import type { CleanupProgress, CleanupTask } from "./cleanup-worker.ts";
import CleanupWorker from "./cleanup-worker.ts?worker&inline";

const START_LIMIT_MS = 3000;
const RULE_LIMIT_MS = 500;
const KNOWN_PATTERNS = new Set(DEFAULT_CLEANUP_RULES.replace.map(({ pattern }) => pattern));

/** Stays for the next dictation, so that only the first one waits for it to start. */
let idleWorker: Worker | null = null;

/**
 * The text, or the position of the rule that does not come to its end. Each text has a worker to
 * itself: nothing else can be taken for its answer, nor wait behind its rules.
 */
async function runAside(task: CleanupTask): Promise<string | number> {
  const worker = idleWorker ?? new CleanupWorker();
  idleWorker = null;
  const outcome = Promise.withResolvers<string | number>();
  let position = 0;
  let timer = setTimeout(() => outcome.resolve(position), START_LIMIT_MS);
  worker.onerror = () => outcome.resolve(position);
  worker.onmessage = ({ data }: MessageEvent<CleanupProgress>) => {
    clearTimeout(timer);
    if ("text" in data) {
      outcome.resolve(data.text);
      return;
    }
    position = data.position;
    timer = setTimeout(() => outcome.resolve(position), RULE_LIMIT_MS);
  };
  worker.postMessage(task);
  const result = await outcome.promise;
  clearTimeout(timer);
  if (typeof result === "number" || idleWorker) worker.terminate();
  else idleWorker = worker;
  return result;
}

/**
 * A pattern of the user's own can take hours over a single word. It runs where it can be stopped,
 * and the text goes on without it.
 */
export async function applyCleanupRulesInTime(
  text: string,
  rules: CleanupRules | null | undefined,
  language?: string,
): Promise<string> {
  let replace = rules?.replace ?? [];
  while (rules && replace.some(({ pattern }) => !KNOWN_PATTERNS.has(pattern))) {
    const result = await runAside({ text, rules: { ...rules, replace }, language });
    if (typeof result === "string") return result;
    const endless = replace[result - 1];
    replace = endless
      ? replace.filter((rule) => rule !== endless)
      : // Not even begun: a text without the user's own rules is better than none.
        DEFAULT_CLEANUP_RULES.replace;
    // By its place: its text is the user's own.
    const place = endless ? `rule ${rules.replace.indexOf(endless) + 1}` : "all of the user's own";
    console.warn(`Cleanup replace rules that came to no end were skipped: ${place}.`);
  }
  return applyCleanupRulesLocally(text, rules && { ...rules, replace }, language);
}
