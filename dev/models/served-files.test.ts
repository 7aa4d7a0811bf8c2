import { expect, it } from "vitest";
import digests from "./served-digests.json" with { type: "json" };
import { digestServedFile, SERVED_FILES } from "./served-files.ts";

it("offers what the kept digests say", async () => {
  expect(Object.keys(digests)).toEqual([...SERVED_FILES.keys()]);
  for (const [path, digest] of Object.entries(digests)) {
    if ((SERVED_FILES.get(path) ?? 0) < 1_000_000)
      expect(await digestServedFile(path)).toBe(digest);
  }
});
