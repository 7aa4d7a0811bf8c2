import { expect, it } from "vitest";
import { combineUrl } from "./service-address.ts";

it.each([
  [" https://a.example// ", "v2/ai/text", "https://a.example/v2/ai/text"],
  ["https://a.example/", " ", "https://a.example"],
  [undefined, " /v1/account ", "/v1/account"],
])("joins %j and %j", (base, path, url) => {
  expect(combineUrl(base, path)).toBe(url);
});
