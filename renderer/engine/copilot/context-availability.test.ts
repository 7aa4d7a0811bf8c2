import { expect, it } from "vitest";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import { recordCopilotContextAvailabilityTrace } from "./context-availability.ts";

it.each([
  [{ title: "Plan" }, "the plan", "data:image/png;base64,AA==", "present present present"],
  [{ pid: 4 }, " ", "https://example.com/a.png", "present missing missing"],
  [{ title: " ", pid: null }, "", null, "missing missing missing"],
])("tells of %j, %j and %j: %s", (windowInfo, text, screenshotDataUrl, expected) => {
  const stages: TraceDetail[] = [];
  const selectedTextCapture = { available: true, text };
  recordCopilotContextAvailabilityTrace(stages, {
    windowInfo,
    selectedTextCapture,
    screenshotDataUrl,
  });
  expect(stages.map(({ name }) => name.split("_").at(-1)).join(" ")).toBe(expected);
});
