import { shell } from "electron";
import type { OperationResult } from "../../shared/ipc/operation-result.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { PRODUCT_WEB_ORIGIN } from "../app/runtime-policy.ts";
import type { IpcRegistry } from "../ipc/registry.ts";

const PRIVACY_PAGES = new Map([
  ["policy", `${PRODUCT_WEB_ORIGIN}/privacy`],
  ["delete-account", `${PRODUCT_WEB_ORIGIN}/delete-account`],
]);

/** The alphabet leaves out what people misread: 0, 1, i, l and o. */
const REFERRAL_PATH = /^\/r\/[2-9a-hjkmnp-z]{10}$/;

export function register(_ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.handle("account-open-referral", async (_sender, address): Promise<OperationResult> => {
    if (!isAllowedReferralUrl(address)) return { success: false, error: "Invalid referral link." };
    await shell.openExternal(address);
    return { success: true };
  });
  registry.handle("privacy-open-link", async (_sender, destination): Promise<OperationResult> => {
    const page = PRIVACY_PAGES.get(destination);
    if (!page) return { success: false, error: "Invalid privacy destination." };
    try {
      await shell.openExternal(page);
      return { success: true };
    } catch {
      return { success: false, error: "Could not open your browser." };
    }
  });
}

function isAllowedReferralUrl(address: unknown): boolean {
  const url = typeof address === "string" ? URL.parse(address.trim()) : null;
  return (
    url?.origin === PRODUCT_WEB_ORIGIN &&
    REFERRAL_PATH.test(url.pathname) &&
    !url.search &&
    !url.hash &&
    !url.username &&
    !url.password
  );
}
