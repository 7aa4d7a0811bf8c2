import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { runtimePolicyFor } from "../../../dev/cloud/plain-user.ts";
import { createAccountService } from "./account-service.ts";

vi.mock("electron", () => import("../../../dev/cloud/plain-shell.ts"));

/** What the service answers, whatever it is asked. */
let answer: unknown;
const server = createServer((_, response) => response.end(JSON.stringify(answer)));
let service: ReturnType<typeof createAccountService>;

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  service = createAccountService(runtimePolicyFor({ baseUrl, authBaseUrl: baseUrl }));
});
afterAll(() => server.close());

test("odd answers become plain ones or an error that quotes nothing", async () => {
  answer = { userId: "u-1", displayName: { first: "Ann" }, tier: 7 };
  expect(await service.readProfile("session")).toEqual({
    userId: "u-1",
    displayName: "",
    tier: "",
  });

  answer = { token: "api", lifetimeMs: 1e300 };
  const { lifetimeMs } = await service.issueApiToken("session");
  expect(new Date(Date.now() + lifetimeMs).toISOString()).toBeTruthy();

  answer = { token: "first\nsecond", sessionToken: "first\nsecond" };
  await expect(service.issueApiToken("session")).rejects.toThrow(/^(?!.*first).*unusable/);
  const exchange = { code: "c", state: "s", secret: "s" };
  await expect(service.redeemCode(exchange)).rejects.toThrow(/^(?!.*first)/);

  const withoutLimits = {
    cloudDictation: { usedWords: 1 },
    copilot: { usedUses: 1 },
    cloudMeetings: { usedSeconds: 1 },
  };
  for (const usage of [{}, withoutLimits]) {
    answer = { tier: "pro", usage, resetAt: "", referral: { shareUrl: "" } };
    await expect(service.readAccount("api")).rejects.toThrow("incomplete");
  }
});
