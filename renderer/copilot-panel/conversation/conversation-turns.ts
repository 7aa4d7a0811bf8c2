import type { AnswerTurn, ConversationTurn, TabFields } from "../tabs/copilot-panel-tab.ts";

type Turns = readonly ConversationTurn[];

const isAnswer = (turn: ConversationTurn | undefined): turn is AnswerTurn =>
  turn?.role === "assistant" && turn.errorMessage === null;

/** An answer grows by its pieces. One that failed stays as it is, and the next begins behind it. */
export function appendAnswerDelta(turns: Turns, text: string): ConversationTurn[] {
  if (!text) return [...turns];
  const last = turns.at(-1);
  if (isAnswer(last)) return turns.with(-1, { ...last, content: last.content + text });
  const answer = { role: "assistant", outputType: "display", errorMessage: null } as const;
  return [...turns, { ...answer, content: text }];
}

/** What has streamed in gives way to the complete answer. A failure leaves it: it is being read. */
export function applyFinalAnswer(turns: Turns, answer: AnswerTurn): ConversationTurn[] {
  const last = turns.at(-1);
  const isReplaced = isAnswer(last) && (answer.errorMessage === null || last.content === "");
  return isReplaced ? turns.with(-1, answer) : [...turns, answer];
}

/** The service takes turns: an answer that broke off is one, the notice that it did is none. */
export function withoutBreakNotices(turns: Turns): ConversationTurn[] {
  return turns.filter(
    (turn, index) =>
      turn.role === "user" || turn.errorMessage === null || turns[index - 1]?.role === "user",
  );
}

/** The words of a question that got no answer at all go back into the input, to be sent again. */
export function takeBackQuestion({
  conversationHistory,
  followupInput,
}: TabFields): Partial<TabFields> {
  const last = conversationHistory.at(-1);
  return last?.role === "user" && !followupInput.trim() ? { followupInput: last.text } : {};
}

export function latestAnswerLength(turns: Turns): number {
  return turns.findLast(isAnswer)?.content.length ?? 0;
}

export const turnKey = (role: ConversationTurn["role"], index: number): string =>
  `${role}-${index}`;

/** The last answer that didn't fail, and its question; empty where there is none. */
export function findLatestAnsweredTurn(turns: Turns) {
  const assistantIndex = turns.findLastIndex(isAnswer);
  const questionIndex = turns
    .slice(0, Math.max(0, assistantIndex))
    .findLastIndex(({ role }) => role === "user");
  return {
    assistantKey: assistantIndex < 0 ? "" : turnKey("assistant", assistantIndex),
    questionKey: questionIndex < 0 ? "" : turnKey("user", questionIndex),
  };
}
