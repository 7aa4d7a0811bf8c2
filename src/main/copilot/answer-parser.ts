import { jsonrepair } from "jsonrepair";
import type { CopilotAnswer } from "../../shared/copilot/panel-messages.ts";
import { fieldsOf } from "../../shared/value-kinds.ts";

type ParsedCopilotAnswer = CopilotAnswer & { llmOutput: string };

/** Some models answer with a JSON object, or nearly one; all else is the answer itself. */
export function parseCopilotResponse(answer: unknown): ParsedCopilotAnswer {
  const llmOutput = String(answer ?? "").trim();
  const { outputType, content } = readAnswerObject(llmOutput);
  const isAnswer = outputType === "paste" || outputType === "display";
  return isAnswer && typeof content === "string"
    ? { llmOutput, outputType, content: content.trim() }
    : { llmOutput, outputType: "paste", content: llmOutput };
}

function readAnswerObject(text: string): Record<string, unknown> {
  // The repair of long prose would keep the controller busy for a tenth of a second.
  if (!text.includes("outputType")) return {};
  try {
    return fieldsOf(JSON.parse(jsonrepair(text)));
  } catch {
    return {};
  }
}
