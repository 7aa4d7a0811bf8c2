import { afterEach, expect, it, vi } from "vitest";
import { signedOutAuthState } from "../../../src/shared/cloud/account.ts";
import { runtimeState, setRuntimeField } from "../../../src/shared/engine/runtime-adapter.ts";
import { refreshAccountAfterCloudSuccess } from "./account-refresh.ts";

const SIGNED_IN = { ...signedOutAuthState(), isAuthenticated: true };

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

it("asks for the account of somebody signed in, at most twice a minute, and keeps the answer", async () => {
  vi.useFakeTimers();
  const accountGet = vi
    .fn()
    .mockResolvedValueOnce({ success: true, authState: { ...SIGNED_IN, displayName: "Ada" } })
    .mockRejectedValueOnce(new Error("The controller is gone."));
  vi.stubGlobal("api", { accountGet });

  await refreshAccountAfterCloudSuccess();
  expect(accountGet).not.toHaveBeenCalled();

  setRuntimeField("authState", SIGNED_IN);
  await refreshAccountAfterCloudSuccess();
  expect(runtimeState.authState.displayName).toBe("Ada");

  await refreshAccountAfterCloudSuccess();
  expect(accountGet).toHaveBeenCalledTimes(1);

  vi.advanceTimersByTime(30_000);
  await refreshAccountAfterCloudSuccess();
  expect(accountGet).toHaveBeenCalledTimes(2);
  expect(runtimeState.authState.displayName).toBe("Ada");
});
