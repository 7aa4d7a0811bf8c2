/*
 * Turns a conversation of unknown shape into turns the service takes. Entries are checked and cut
 * one by one, then the last 40 usable ones are kept, then the oldest go until the total fits.
 */
import type { OutputDelivery, V2Context } from "../../shared/cloud/protocol.ts";
import { fieldsOf } from "../../shared/value-kinds.ts";

type CloudTurn = NonNullable<V2Context["conversation"]>[number];

const AI_V2_CONVERSATION_LIMITS = {
  maxItems: 40,
  maxItemChars: 100_000,
  maxTotalChars: 200_000,
} as const;

/** The newest turns, as many as the service takes, oldest first. */
export function normalizeAiV2Conversation(history: unknown): CloudTurn[] {
  const { maxItems, maxTotalChars } = AI_V2_CONVERSATION_LIMITS;
  const turns = (Array.isArray(history) ? history : []).flatMap(toCloudTurn).slice(-maxItems);
  let total = 0;
  // Adds up from the newest turn backwards. For 90,000, 90,000 and 30,000 the sums are 30,000,
  // 120,000 and 210,000, so index 0 is too old. If all fit, -1 makes the slice start at 0.
  const tooOld = turns.findLastIndex(({ content }) => {
    total += content.length;
    return total > maxTotalChars;
  });
  return turns.slice(tooOld + 1);
}

function toCloudTurn(turn: unknown): CloudTurn[] {
  const { role, text, content, delivery, outputType } = fieldsOf(turn);
  if (role !== "user" && role !== "assistant") return [];
  const said = role === "user" && typeof text === "string" ? text : content;
  if (typeof said !== "string") return [];
  const cut = said.slice(0, AI_V2_CONVERSATION_LIMITS.maxItemChars);
  const delivered = role === "assistant" && readDelivery(delivery, outputType);
  return [{ role, content: cut, ...(delivered ? { delivery: delivered } : {}) }];
}

/**
 * A delivery already in the service's words wins over the panel's outputType.
 */
function readDelivery(delivery: unknown, outputType: unknown): OutputDelivery | null {
  if (delivery === "insert" || delivery === "display") return delivery;
  if (outputType === "paste") return "insert";
  return outputType === "display" ? "display" : null;
}
