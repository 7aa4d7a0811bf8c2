/*
 * Checks how panels get their first sizes, and how a drag divides the room of two neighbours
 * within their limits.
 */
import { expect, it } from "vitest";
import { computeInitialSizes, resizePair } from "./panel-sizes.ts";

// In the last case the defaults add up to 130, so nothing is left to share and the third panel
// gets 0.
it.each([
  [
    [{}, {}],
    [50, 50],
  ],
  [
    [{ defaultSize: 30 }, {}],
    [30, 70],
  ],
  [
    [{ defaultSize: 60 }, {}, {}],
    [60, 20, 20],
  ],
  [
    [{ defaultSize: 70 }, { defaultSize: 60 }, {}],
    [70, 60, 0],
  ],
])("shares the room that %j leaves", (panels, sizes) => {
  expect(computeInitialSizes(panels)).toEqual(sizes);
});

// A maximum of the second panel can stop the first: -40 asks for 10, the usual minimum makes it
// 20, and the neighbour's limit of 60 leaves it 40.
it.each([
  ["follows the pointer", 10, {}, {}, [60, 40]],
  ["stops at a panel's largest size", 90, {}, {}, [80, 20]],
  ["takes no minimum for the usual one", -90, { minSize: 0 }, {}, [20, 80]],
  ["keeps the neighbour's minimum", 40, {}, { minSize: 45 }, [55, 45]],
  ["keeps the neighbour's maximum", -40, {}, { maxSize: 60 }, [40, 60]],
])("%s", (_, delta, first, second, sizes) => {
  expect(resizePair([50, 50], delta, [first, second])).toEqual(sizes);
});
