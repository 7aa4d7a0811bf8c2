/*
 * Turns one spoken or typed request into the finished list of stream events that answers it.
 * answerEvents settles the words, then either stops with a single error event or gathers delivery,
 * content and deltas, each taken from the script if it has one and worked out here otherwise.
 * composeResult states the whole outcome again in the closing result, so that event alone is
 * enough to rebuild the answer.
 */
import type {
  ExecutionTask,
  OutputDelivery,
  V2Context,
  V2Result,
  V2StreamEvent,
} from "../../src/shared/cloud/protocol.ts";
import type { Accounts } from "./accounts.ts";
import { asSentence, copilotAnswer, copilotDelivery, piecesOf } from "./copilot-answer.ts";
import type { ScriptedAnswer } from "./scripted.ts";

export type Question = {
  requestId: string;
  userId: string;
  task: ExecutionTask;
  /** What was said, or typed. */
  words: string;
  context?: V2Context | undefined;
  /** The answer is to be read, whatever was asked. */
  openChat?: boolean;
  startedAtMs: number;
};

/** Everything the service says in answer to one request, in order; a result or an error ends it. */
export async function answerEvents(
  question: Question,
  scripted: ScriptedAnswer,
  accounts: Accounts,
): Promise<V2StreamEvent[]> {
  const head = { schemaVersion: 2, requestId: question.requestId } as const;
  const words = scripted.transcript ?? question.words;
  const fail = (error: { code: string; message: string }): V2StreamEvent[] => [
    { type: "error", ...head, error, ...(words ? { transcript: { text: words } } : {}) },
  ];
  // A scripted error comes before countUse is called and goes out without the transcript.
  if (scripted.error) return [{ type: "error", ...head, error: scripted.error }];
  // Empty words are fine when the script brings its own content; otherwise they end here, before a
  // use is counted.
  if (!words && !scripted.content) return fail({ code: "no_voice", message: "No voice detected." });
  if (!accounts.countUse(question.userId, question.task, words)) {
    return fail({ code: "quota_exhausted", message: "Copilot limit reached." });
  }
  const delivery = scripted.delivery ?? defaultDelivery(question, words);
  const content = scripted.content ?? (await defaultContent(question, words));
  // Without scripted deltas only copilot answers stream: piecesOf cuts "one two three four five"
  // into "one two three four" and " five". Other tasks go straight to the result.
  const deltas = scripted.deltas ?? (question.task === "copilot" ? piecesOf(content) : []);
  return [
    { type: "transcript.final", ...head, text: words },
    { type: "delivery.selected", ...head, delivery },
    ...deltas.map((text) => ({ type: "output.delta", ...head, text }) as const),
    { type: "result", ...composeResult(question, words, content, delivery) },
  ];
}

function defaultDelivery({ task, openChat }: Question, words: string): OutputDelivery {
  if (openChat) return "display";
  return task === "copilot" ? copilotDelivery(words) : "insert";
}

async function defaultContent({ task, context = {} }: Question, words: string): Promise<string> {
  if (task === "copilot") return copilotAnswer(words, context);
  return task === "transcription" ? words : asSentence(words);
}

function composeResult(
  question: Question,
  words: string,
  content: string,
  delivery: OutputDelivery,
): V2Result {
  const endedAtMs = Date.now();
  // startedAtMs has to come from Date.now(): it is subtracted from that clock and printed as a
  // date.
  const durationMs = endedAtMs - question.startedAtMs;
  const span = {
    startedAt: new Date(question.startedAtMs).toISOString(),
    completedAt: new Date(endedAtMs).toISOString(),
    durationMs,
  };
  return {
    schemaVersion: 2,
    requestId: question.requestId,
    workflow: question.task === "copilot" ? "copilot" : "dictation",
    transcript: { text: words },
    output: { kind: "text", delivery, content },
    timing: { handoffMs: 0, admissionMs: 0, providerFinalizeMs: durationMs },
    model: { llm: "dev-cloud" },
    usage: { words: content.split(/\s+/).length },
    trace: { ...span, details: [{ name: "cloud_transcription", ...span }] },
  };
}
