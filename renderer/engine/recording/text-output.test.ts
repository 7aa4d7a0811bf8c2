import { describe, expect, it, vi } from "vitest";
import type { AppConfig } from "../../../src/shared/settings/app-config.ts";
import { deliverConfiguredTextOutput, resolveCopilotOutputDeliveryPlan } from "./text-output.ts";

const withOutput = (paste: boolean, clipboard: boolean) =>
  ({ output: { paste, clipboard } }) as AppConfig;

function createApi() {
  const answer = { success: true as const, traceDetails: [], polishDecisions: [] };
  return {
    pasteText: vi.fn(async (text: string) => ({ ...answer, insertedText: `${text}.` })),
    typeText: vi.fn(async (text: string) => ({ ...answer, insertedText: text })),
    writeClipboard: vi.fn(async () => ({ success: true as const })),
  };
}

describe("a finished text", () => {
  it.each([
    { mode: "dictation", config: null, channel: "paste", insertedText: "Hello.", polish: true },
    { mode: "copilotChat", config: null, channel: "paste", insertedText: "Hello.", polish: false },
    { mode: "copilot", config: null, channel: "paste", insertedText: "Hello" },
    {
      mode: "dictation",
      config: withOutput(false, true),
      channel: "clipboard",
      insertedText: "Hello",
    },
    { mode: "dictation", config: withOutput(false, false), channel: "disabled", insertedText: "" },
  ])("of $mode goes by $channel as $insertedText", async (row) => {
    const api = createApi();
    const { mode, config, channel, insertedText, polish } = row;
    expect(await deliverConfiguredTextOutput({ mode, text: "Hello", config, api })).toMatchObject({
      channel,
      insertedText,
    });
    expect(api.pasteText).toHaveBeenCalledTimes(polish === undefined ? 0 : 1);
    if (polish !== undefined) {
      expect(api.pasteText).toHaveBeenCalledWith("Hello", expect.objectContaining({ polish }));
    }
  });

  it("stays on the clipboard when it cannot be pasted", async () => {
    const api = createApi();
    api.pasteText.mockRejectedValue(new Error("No paste."));
    const output = { mode: "dictation", text: "Hello", config: null, api };
    expect(await deliverConfiguredTextOutput(output)).toMatchObject({
      channel: "clipboard-fallback",
      insertedText: "Hello",
      deliveryError: "No paste.",
    });
    expect(api.writeClipboard).toHaveBeenCalledWith("Hello");
    api.writeClipboard.mockRejectedValue(new Error("No clipboard."));
    await expect(deliverConfiguredTextOutput(output)).rejects.toThrow("No clipboard.");
  });
});

it.each([
  { chat: true, streamed: false, type: "display", text: "A", plan: [false, true, true] },
  { chat: false, streamed: true, type: "display", text: "A", plan: [false, false, true] },
  { chat: false, streamed: false, type: "display", text: "A", plan: [true, true, true] },
  { chat: false, streamed: false, type: "display", text: "", plan: [false, false, false] },
  { chat: false, streamed: true, type: "paste", text: "A", plan: [false, false, false] },
])("a copilot answer: chat $chat, streamed $streamed, $type '$text'", (row) => {
  const plan = resolveCopilotOutputDeliveryPlan({
    mode: "copilot",
    shouldOpenChatFromCopilot: row.chat,
    streamCopilotDisplayToPanel: row.streamed,
    finalText: row.text,
    copilotOutputType: row.type,
  });
  expect([
    plan.shouldOpenPanelFromInstantDisplay,
    plan.shouldOpenCopilotPanel,
    plan.shouldSkipPaste,
  ]).toEqual(row.plan);
});
