/*
 * Reduces the context sent with a question to a small summary and turns that summary into one line
 * of text. createQuestion stores labels, types and capture times in the turn, without the pictures
 * or the selected words. formatContextSummary needs only that stored summary, so later changes to
 * the tab don't alter the line.
 */
import type {
  PanelScreenshot,
  SelectedTextSeed,
} from "../../../src/shared/copilot/panel-messages.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import type {
  CapturedScreenshot,
  CopilotContextSummary,
  QuestionTurn,
  TabFields,
} from "../tabs/copilot-panel-tab.ts";

/**
 * Trimming first puts the extension at the very end, where the pattern looks for it; trimming
 * again removes a space left before it. " Notes .EXE " becomes "Notes".
 */
export const withoutExe = (processName: string | undefined): string =>
  trimmed(trimmed(processName).replace(/\.exe$/i, ""));

const describeSource = ({ appName, type }: PanelScreenshot): string =>
  trimmed(appName) || (type === "screen" ? "Entire screen" : "Window");

/** Null when nothing but words went with the question. */
function buildContextSummary(
  screenshots: readonly CapturedScreenshot[],
  selectedText: SelectedTextSeed | null,
): CopilotContextSummary | null {
  if (screenshots.length === 0 && !selectedText) return null;
  return {
    screenshots: screenshots.map((screenshot) => ({
      label: describeSource(screenshot),
      type: screenshot.type,
      capturedAtMs: screenshot.capturedAtMs,
    })),
    selectedText: selectedText && {
      sourceLabel: withoutExe(selectedText.windowInfo.processName) || "Selected text",
      capturedAtMs: selectedText.capturedAtMs,
    },
  };
}

export function createQuestion(
  text: string,
  { screenshots, selectedTextContext }: Pick<TabFields, "screenshots" | "selectedTextContext">,
): QuestionTurn {
  const contextSummary = buildContextSummary(screenshots, selectedTextContext);
  // Without context the key is left out altogether, so readers test for undefined, not null.
  return { role: "user", text, ...(contextSummary ? { contextSummary } : {}) };
}

/** The line below a question; empty when there is nothing to say. */
export function formatContextSummary({ screenshots, selectedText }: CopilotContextSummary): string {
  const count = screenshots.length;
  const label = screenshots[0]?.label || "Screenshot";
  // Parts that don't apply are false or null and are filtered out before joining, so no stray
  // separator remains.
  const parts = [
    count === 1 && `${label} · Screenshot`,
    count > 1 && `${label} +${count - 1} · ${count} screenshots`,
    selectedText && "Selected text",
  ];
  return parts.filter(Boolean).join(" · ");
}
