import type { OutputDelivery, V2Context } from "../../src/shared/cloud/protocol.ts";
import { readPicture } from "./picture-text.ts";

const MAX_LINES_OF_A_PICTURE = 20;

// There is no language model here. "Write …" and "Tell them …" get the rest to insert; any other
// question gets what came with it, so that a person and a test can see whether everything arrived.

const dictatedIn = (words: string) =>
  /^(?:please )?(?:write|tell (?:him|her|them)) (?:that )?(.+)/is.exec(words)?.[1];

export const copilotDelivery = (words: string): OutputDelivery =>
  dictatedIn(words) ? "insert" : "display";

export async function copilotAnswer(words: string, context: V2Context): Promise<string> {
  const dictated = dictatedIn(words);
  return dictated ? asSentence(dictated) : describe(words, context);
}

export function asSentence(words: string): string {
  const sentence = (words.charAt(0).toUpperCase() + words.slice(1)).replaceAll(/\bi\b/g, "I");
  return /[.!?]$/.test(sentence) ? sentence : `${sentence}.`;
}

async function describe(words: string, context: V2Context): Promise<string> {
  const { app, editor, capture, conversation = [] } = context;
  const pictures = await Promise.all(
    (context.screen?.images ?? []).map(({ data }) => readPicture(data)),
  );
  const facts = [
    `You asked: **${words}**`,
    `Window: ${app?.windowTitle || "none"} (${app?.processName || "no program"})`,
    `Selected text: ${editor?.selectedText || "none"}`,
    ...pictures.map(({ size, lines }, index) => {
      const read = lines.slice(0, MAX_LINES_OF_A_PICTURE).map((line) => `\n  - ${line}`);
      return `Picture ${index + 1}, ${size}:${read.join("") || " nothing to read"}`;
    }),
    ...(pictures.length === 0 ? ["Pictures: none"] : []),
    `Earlier turns: ${conversation.length}`,
    ...conversation.slice(-1).map((turn) => `The last of them: ${turn.content.split("\n")[0]}`),
    `Missing: ${capture?.missing.join(", ") || "nothing"}`,
  ];
  return `### What came with your question\n\n${facts.map((fact) => `- ${fact}`).join("\n")}`;
}

/** As a language model would write it: a few words at a time. */
export const piecesOf = (answer: string): string[] => answer.match(/(?:\s*\S+){1,4}/g) ?? [];
