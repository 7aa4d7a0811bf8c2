import { bridge } from "../../../src/shared/ipc/page-bridge.ts";

/** Lets the cleanup model on this computer tidy a transcript. */
export async function cleanupWithLocalModel(
  text: string,
): Promise<{ text: string; diagnostics: Record<string, unknown> }> {
  const answer = await bridge().cleanupLocalText({ text });
  if (!answer.success) throw new Error(answer.error || "Offline cleanup failed.");
  const cleaned = typeof answer.text === "string" ? answer.text.trim() : "";
  if (!cleaned) throw new Error("Offline cleanup returned empty text.");
  return { text: cleaned, diagnostics: answer.diagnostics ?? {} };
}
