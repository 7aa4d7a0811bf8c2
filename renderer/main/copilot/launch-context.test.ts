import { afterEach, expect, it, vi } from "vitest";
import { buildCopilotLaunchContext } from "./launch-context.ts";

afterEach(() => vi.unstubAllGlobals());

const selected = { available: true, text: "the plan" };
const mail = { title: "Mail", processName: "mail.exe", hwnd: "7" };

it.each([
  [mail, selected, { windowInfo: mail, selectedText: selected }],
  [mail, { available: false }, { windowInfo: mail, selectedText: null }],
  [mail, null, { windowInfo: mail, selectedText: null }],
  [{ title: "", processName: "", hwnd: null }, selected, { windowInfo: null, selectedText: null }],
  [null, selected, { windowInfo: null, selectedText: null }],
])("with %j in front (%#)", async (front, capture, context) => {
  const answer = async (value: object | null) => value ?? Promise.reject(new Error("none"));
  const captureSelectedText = vi.fn(() => answer(capture));
  vi.stubGlobal("api", { getActiveWindowInfo: () => answer(front), captureSelectedText });
  expect(await buildCopilotLaunchContext()).toEqual(context);
  const asked = context.windowInfo ? [[{ allowClipboardFallback: true, targetHwnd: "7" }]] : [];
  expect(captureSelectedText.mock.calls).toEqual(asked);
});
