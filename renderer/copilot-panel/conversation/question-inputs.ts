import { createRef } from "react";
import { useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";

/** The input of a first question, and the one below a conversation. */
export const reviewInput = createRef<HTMLTextAreaElement>();
export const followupInput = createRef<HTMLTextAreaElement>();

const openInput = (): HTMLTextAreaElement | null =>
  (useCopilotPanelStore.getState().phase === "result" ? followupInput : reviewInput).current;

/**
 * Focuses the input of the open tab. It waits for the change that led here to be drawn, since a
 * hidden or locked input takes no focus.
 */
export function focusQuestionInput(selection: "end" | "all" = "end"): void {
  setTimeout(() => {
    const input = openInput();
    if (!input) return;
    input.focus();
    input.setSelectionRange(selection === "all" ? 0 : input.value.length, input.value.length);
  });
}

let isQuiet = false;
/** The input took the keys by itself: it needs no more room until the user turns to it. */
export const isFocusedQuietly = (): boolean => isQuiet;

/** The next question can be typed at once, unless the user is busy elsewhere. */
export function focusInputWhenIdle(): void {
  setTimeout(() => {
    const { activeElement, body } = document;
    if (activeElement && activeElement !== body) return;
    isQuiet = true;
    openInput()?.focus({ preventScroll: true });
    isQuiet = false;
  });
}
