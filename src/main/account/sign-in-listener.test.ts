import { request } from "node:http";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type SignInListener, startSignInListener } from "./sign-in-listener.ts";

let listener: SignInListener;

beforeEach(async () => {
  listener = await startSignInListener();
});
afterEach(() => listener.stop());

function call(query: string, { path = "/auth/callback", method = "GET", host = "" } = {}) {
  const options = { method, path: `${path}?${query}`, headers: host ? { host } : {} };
  return new Promise<number>((resolve, reject) => {
    const sent = request(listener.callbackUrl, options, (response) => {
      response.resume().on("end", () => resolve(response.statusCode ?? 0));
    });
    sent.on("error", reject).end();
  });
}

test("only the browser that brings this attempt's state can end the wait, and only once", async () => {
  const right = `state=${listener.state}`;
  const foreignCalls = [
    call("code=stolen&state=guess"),
    call("code=stolen"),
    call(`code=stolen&${right}`, { path: "/auth/callback/" }),
    call(`code=stolen&${right}`, { method: "POST" }),
    call(`code=stolen&${right}`, { host: "rebound.example" }),
    call("error=access_denied&state=guess"),
    call(right, { path: "//" }),
    call(right, { path: "http://[" }),
  ];
  expect(await Promise.all(foreignCalls)).toEqual([400, 400, 404, 404, 404, 400, 404, 404]);

  expect(await call(`code=mine&${right}`)).toBe(200);
  expect(await listener.code).toBe("mine");
  await expect(call(`code=again&${right}`)).rejects.toThrow("ECONNREFUSED");
});

test("a refusal on the sign-in page and a user who never comes back both end the wait", async () => {
  await call(`error=access_denied&state=${listener.state}`);
  await expect(listener.code).rejects.toThrow("Sign-in was cancelled.");

  const impatient = await startSignInListener(10);
  await expect(impatient.code).rejects.toThrow("Authentication timed out.");
});
