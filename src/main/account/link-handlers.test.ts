import { expect, it, vi } from "vitest";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { PRODUCT_WEB_ORIGIN } from "../app/runtime-policy.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { register } from "./link-handlers.ts";

const openExternal = vi.hoisted(() => vi.fn(async () => {}));
vi.mock("electron", () => ({
  app: { getVersion: () => "1.0.0" },
  clipboard: {},
  shell: { openExternal },
}));

type Handler = (sender: null, ...args: unknown[]) => unknown;
const handlers = new Map<string, Handler>();
const registry = { handle: (channel: string, handler: Handler) => handlers.set(channel, handler) };
register({} as IpcHandlerContext, registry as unknown as IpcRegistry);

const CODE = "23456789ab";

it.each([
  [`${PRODUCT_WEB_ORIGIN}/r/${CODE}`, true],
  [`${PRODUCT_WEB_ORIGIN}/r/${CODE}c`, false],
  [`${PRODUCT_WEB_ORIGIN}/r/23456789aB`, false],
  [`${PRODUCT_WEB_ORIGIN}/r/23456789al`, false],
  [`${PRODUCT_WEB_ORIGIN}/r/${CODE}/more`, false],
  [`${PRODUCT_WEB_ORIGIN}/r/${CODE}?next=elsewhere`, false],
  [`${PRODUCT_WEB_ORIGIN}/r/${CODE}#part`, false],
  [`${PRODUCT_WEB_ORIGIN.replace("//", "//user@")}/r/${CODE}`, false],
  [`${PRODUCT_WEB_ORIGIN.replace("https", "http")}/r/${CODE}`, false],
  [`${PRODUCT_WEB_ORIGIN}.example.com/r/${CODE}`, false],
  ["file:///etc/passwd", false],
])("opens only referral links of the product's site: %s", async (address, isOpened) => {
  openExternal.mockClear();
  const answer = await handlers.get("account-open-referral")?.(null, address);
  expect(answer).toMatchObject({ success: isOpened });
  expect(openExternal.mock.calls).toEqual(isOpened ? [[address]] : []);
});

it("opens no privacy page that an object happens to have", async () => {
  openExternal.mockClear();
  expect(await handlers.get("privacy-open-link")?.(null, "toString")).toEqual({
    success: false,
    error: "Invalid privacy destination.",
  });
  expect(openExternal).not.toHaveBeenCalled();
});
