import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createVoiceRecording } from "../state/voice-recording.ts";
import { openPanelAnswer } from "./panel-answer.ts";

const said: string[] = [];
let session: PromiseWithResolvers<number | undefined>;

beforeEach(() => {
  said.length = 0;
  session = Promise.withResolvers();
  vi.stubGlobal("api", {
    copilotChatOpenPanel: () => session.promise,
    copilotChatPanelStream: ({ sessionId, text }: { sessionId: number; text: string }) =>
      said.push(`${sessionId} ${text}`),
    copilotChatPanelResult: (result: { content: string; errorMessage: string | null }) =>
      said.push(`end: ${result.errorMessage ?? result.content}`),
  });
});
afterEach(() => vi.unstubAllGlobals());

const answer = { outputType: "display", content: "Because." } as const;

it("sends nothing before the panel has a place for it, and then all of it in order", async () => {
  const panel = openPanelAnswer(createVoiceRecording({ task: "copilot" }), "why");
  panel.write("Be");
  panel.write("cause.");
  const completed = panel.complete(answer);
  expect(said).toEqual([]);
  session.resolve(4);
  expect(await completed).toBe(true);
  expect(said).toEqual(["4 Be", "4 cause.", "end: Because."]);
});

it("ends an answer that nobody finishes, and only once", async () => {
  const recording = createVoiceRecording({ task: "copilot" });
  const panel = openPanelAnswer(recording, "why");
  session.resolve(4);
  panel.fail("You're offline.");
  recording.controller.abort();
  expect(await panel.complete(answer)).toBe(false);
  await vi.waitFor(() => expect(said).toEqual(["end: You're offline."]));
});

it("says when there is no panel to read it in", async () => {
  const panel = openPanelAnswer(createVoiceRecording({ task: "copilot" }), "why");
  session.resolve(undefined);
  expect(await panel.complete(answer)).toBe(false);
  expect(said).toEqual([]);
});
