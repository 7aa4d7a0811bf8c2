/*
 * Checks the sentence people get for a failed HTTP answer: the service's own message if its JSON
 * holds one, otherwise a general sentence.
 */
import { expect, it } from "vitest";
import { getUserFacingError } from "../../shared/errors/user-facing-error.ts";
import { CloudRefusal, explainMissingAnswer } from "./cloud-refusal.ts";

const OUTAGE = "Tovrin's cloud has a problem. Try again in a moment.";

it.each([
  [503, "", OUTAGE],
  [502, "<html><title>502 Bad Gateway</title><a href='/login'>nginx</a></html>", OUTAGE],
  [500, '{"trace":"a1"}', OUTAGE],
  [401, "", "Sign in required. Sign in again, then retry this action."],
  [503, '{"error":{"message":"Back at ten."}}', "Back at ten."],
  [429, '{"error":"quota_exhausted","message":"Ask again at ten."}', "Ask again at ten."],
])("explains the answer %i %s", (status, body, explained) => {
  const refusal = new CloudRefusal(status, body);
  expect(explainMissingAnswer(refusal)).toBe(explained);
  // The engine and the history get its text alone.
  const { title, message } = getUserFacingError(refusal.message);
  // Either may match: the explanation itself, or the title and message worked out from the bare
  // error text, which holds just the status for an empty 503.
  expect([refusal.explanation, `${title}. ${message}`]).toContain(explained);
});
