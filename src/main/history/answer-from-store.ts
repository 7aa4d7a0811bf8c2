import type { EntitlementKey } from "../../shared/cloud/account.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { hasEntitlement } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { HistoryStore } from "./history-store.ts";
import { resolveHistoryStore } from "./resolve-history-store.ts";

/** Pages get an answer in every case: without access, without a database, and when it fails. */
export function answerFromStore(ctx: IpcHandlerContext, access: EntitlementKey, denial: string) {
  return <Answer>(
    work: (store: HistoryStore) => Answer,
    refuse: (error: string) => Answer,
  ): Answer => {
    if (!hasEntitlement(ctx, access)) return refuse(denial);
    try {
      return work(resolveHistoryStore(ctx));
    } catch (error) {
      return refuse(errorMessage(error));
    }
  };
}
