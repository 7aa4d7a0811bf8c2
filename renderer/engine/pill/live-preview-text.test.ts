import { expect, it } from "vitest";
import { isBoundedValue } from "../../../src/shared/ipc/value-limits.ts";
import { fitLivePreviewText } from "./live-preview-text.ts";

it("shows the end of a dictation that is too long for one message", () => {
  const spoken = `${"word ".repeat(20_000)}the last words`;
  const fitted = fitLivePreviewText(spoken);
  expect(isBoundedValue(fitted)).toBe(true);
  expect(fitted).toMatch(/^…word word .* the last words$/);
  expect(fitLivePreviewText(" short ")).toBe("short");
});
