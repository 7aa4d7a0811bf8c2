import {
  applyCleanupRules,
  type CleanupRules,
} from "../../../src/shared/settings/cleanup-rules.ts";

/** The rule that runs now, counted from 1; then the whole text. */
export type CleanupProgress = { position: number } | { text: string };

const tell = (progress: CleanupProgress) => postMessage(progress);

export interface CleanupTask {
  text: string;
  rules: CleanupRules;
  language: string | undefined;
}

addEventListener("message", ({ data }: MessageEvent<CleanupTask>) => {
  const text = applyCleanupRules(data.text, data.rules, {
    language: data.language,
    onRule: (position) => tell({ position }),
  });
  tell({ text });
});
