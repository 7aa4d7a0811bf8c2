import { expect, it, vi } from "vitest";
import { createRepeatedActionFilter, findRetryableFailedEntry } from "./overlay-actions.ts";

it("drops an action that comes twice, for five seconds from its first arrival", () => {
  vi.useFakeTimers();
  const isRepeated = createRepeatedActionFilter();
  const arrivals = [0, 4000, 2000].map((waitMs) => {
    vi.advanceTimersByTime(waitMs);
    return isRepeated({ actionId: "a" });
  });
  vi.useRealTimers();
  expect(arrivals).toEqual([false, true, false]);
  expect([isRepeated({}), isRepeated({})]).toEqual([false, false]);
});

it("retries the newest failed recording whose audio is there", () => {
  const rows = [
    { id: 5, requestId: "e", status: "success" as const, audioSizeBytes: 10 },
    { id: 4, requestId: "d", status: "error" as const, audioSizeBytes: null },
    { id: 3, requestId: "c", status: "error" as const, audioSizeBytes: 10 },
    { id: 2, requestId: "b", status: "error" as const, audioSizeBytes: 10 },
  ];
  expect(findRetryableFailedEntry(rows)?.id).toBe(3);
  expect(findRetryableFailedEntry(rows, " b ")?.id).toBe(2);
  expect(findRetryableFailedEntry(rows, "d")).toBeUndefined();
});
