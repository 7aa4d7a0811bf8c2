/*
 * Joins the configured cloud base address with a path and throws, naming the endpoint, unless the
 * outcome is a parsable http or https URL.
 */
import { combineUrl } from "../../shared/cloud/service-address.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";

export function resolveCloudAddress(
  ctx: IpcHandlerContext,
  path: string,
  endpoint: "audio" | "LLM",
): string {
  const address = combineUrl(ctx.getRuntimePolicy().cloud.baseUrl, path);
  if (!/^https?:/i.test(address) || !URL.canParse(address)) {
    throw new Error(`Cloud ${endpoint} endpoint is not configured.`);
  }
  return address;
}
