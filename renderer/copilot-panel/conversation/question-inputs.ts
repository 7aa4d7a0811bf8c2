import { createRef } from "react";
import { useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";

/** The input of a first question, and the one below a conversation. */
export const reviewInput = createRef<HTMLTextAreaElement>();
export const followupInput = createRef<HTMLTextAreaElement>();

const openInput = (): HTMLTextAreaElement | null =>
  (useCopilotPanelStore.getState().phase === "result" ? followupInput : reviewInput).current;

/** A picker or a menu closes when it loses the keys, under the hand that chooses from it. */
const isChoosing = (): boolean =>
  !!document.activeElement?.closest("[role=dialog], [role=alertdialog], [role=menu]");

/**
 * Focuses the input of the open tab. It waits for the change that led here to be drawn, since a
 * hidden or locked input takes no focus.
 */
export function focusQuestionInput(selection: "end" | "all" = "end"): void {
  setTimeout(() => {
    const input = openInput();
    if (!input || isChoosing()) return;
    input.focus();
    input.setSelectionRange(selection === "all" ? 0 : input.value.length, input.value.length);
  });
}

/**
 * The panel has come to the front. The system may say so again, seconds later on a busy machine: then
 * somebody is writing in the middle of a question.
 */
export function takeKeysInFront(): void {
  const { activeElement } = document;
  const isWriting =
    activeElement instanceof HTMLTextAreaElement &&
    activeElement.selectionEnd - activeElement.selectionStart < activeElement.value.length;
  if (!isWriting) focusQuestionInput();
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
