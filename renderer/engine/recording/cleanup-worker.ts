import {
  applyCleanupRules,
  type CleanupRules,
} from "../../../src/shared/settings/cleanup-rules.ts";

/** The rule that runs now, counted from 1; then the whole text. */
export type CleanupProgress = { position: number } | { text: string };

const tell = (progress: CleanupProgress) => postMessage(progress);

addEventListener("message", ({ data }: MessageEvent<{ text: string; rules: CleanupRules }>) => {
  const text = applyCleanupRules(data.text, data.rules, {
    onRule: (position) => tell({ position }),
  });
  tell({ text });
});
