import type {
  ExecutionTask,
  OutputDelivery,
  V2Result,
  V2StreamEvent,
} from "../../src/shared/cloud/protocol.ts";
import type { ScriptedAnswer } from "./scripted.ts";

export type Question = {
  requestId: string;
  task: ExecutionTask;
  /** What was said, or typed. */
  words: string;
  openChat?: boolean;
  startedAtMs: number;
};

/** Everything the service says in answer to one request, in order; a result or an error ends it. */
export function answerEvents(question: Question, scripted: ScriptedAnswer): V2StreamEvent[] {
  const head = { schemaVersion: 2, requestId: question.requestId } as const;
  const words = scripted.transcript ?? question.words;
  if (scripted.error) return [{ type: "error", ...head, error: scripted.error }];
  if (!words && !scripted.content) {
    const error = { code: "no_voice", message: "No voice detected." };
    return [{ type: "error", ...head, error }];
  }
  const delivery = scripted.delivery ?? defaultDelivery(question);
  const content = scripted.content ?? defaultContent(question.task, words);
  const deltas = scripted.deltas ?? (question.task === "copilot" ? [content] : []);
  return [
    { type: "transcript.final", ...head, text: words },
    { type: "delivery.selected", ...head, delivery },
    ...deltas.map((text) => ({ type: "output.delta", ...head, text }) as const),
    { type: "result", ...composeResult(question, words, content, delivery) },
  ];
}

function composeResult(
  question: Question,
  words: string,
  content: string,
  delivery: OutputDelivery,
): V2Result {
  const endedAtMs = Date.now();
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

function defaultDelivery(question: Question): OutputDelivery {
  return question.openChat ? "display" : "insert";
}

function defaultContent(task: ExecutionTask, words: string): string {
  return task === "transcription" ? words : asSentence(words);
}

function asSentence(words: string): string {
  const sentence = words.charAt(0).toUpperCase() + words.slice(1);
  return /[.!?]$/.test(sentence) ? sentence : `${sentence}.`;
}
