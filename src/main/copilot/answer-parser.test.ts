import { expect, it } from "vitest";
import { parseCopilotResponse } from "./answer-parser.ts";

it.each([
  ['{"outputType":"display","content":" # Hi "}', "display", "# Hi"],
  ['{"outputType":"paste","content":"Hi"', "paste", "Hi"],
  ['```json\n{"outputType":"display","content":"Hi"}\n```', "display", "Hi"],
  ['{"outputType":"Display","content":"Hi"}', "paste", '{"outputType":"Display","content":"Hi"}'],
  ['{"outputType":"display","content":7}', "paste", '{"outputType":"display","content":7}'],
  [" Set outputType to 3. ", "paste", "Set outputType to 3."],
  [undefined, "paste", ""],
])("reads %j as %s", (answer, outputType, content) => {
  const llmOutput = String(answer ?? "").trim();
  expect(parseCopilotResponse(answer)).toEqual({ llmOutput, outputType, content });
});
