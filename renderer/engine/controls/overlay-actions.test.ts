import { expect, it, vi } from "vitest";
import { createRepeatedActionFilter } from "./overlay-actions.ts";

vi.mock("./runtime-actions.ts", () => ({}));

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
