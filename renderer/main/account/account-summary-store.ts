import { create } from "zustand";
import type { PublicAuthState } from "../../../src/shared/cloud/account.ts";
import { getRuntimeAuthState, subscribeRuntimeField } from "../state/runtime-state.ts";

interface AccountSummary {
  statusValue: "Signed in" | "Signed out";
  displayName: string;
  userId: string;
  tier: string;
  tokenExpires: string;
  isAuthenticated: boolean;
}

interface AccountStatus {
  /** Nothing shows without one. */
  message: string;
  isError: boolean;
}

interface AccountSummaryStore {
  accountSummary: AccountSummary;
  /** How the last sign-in or sign-out goes. */
  accountStatus: AccountStatus;
  setAccountStatus(accountStatus: AccountStatus): void;
}

const MISSING = "n/a";

function formatExpiry(tokenExpiresAt: string | null): string {
  const expiresAtMs = Date.parse(tokenExpiresAt ?? "");
  return Number.isNaN(expiresAtMs) ? MISSING : new Date(expiresAtMs).toLocaleString();
}

function buildAccountSummary(authState: PublicAuthState): AccountSummary {
  const { isAuthenticated, displayName, userId, tier, tokenExpiresAt } = authState;
  return {
    statusValue: isAuthenticated ? "Signed in" : "Signed out",
    displayName: displayName.trim() || MISSING,
    userId: userId.trim() || MISSING,
    tier: tier.trim() || MISSING,
    tokenExpires: formatExpiry(tokenExpiresAt),
    isAuthenticated,
  };
}

export const useAccountSummaryStore = create<AccountSummaryStore>((set) => ({
  accountSummary: buildAccountSummary(getRuntimeAuthState()),
  accountStatus: { message: "", isError: false },
  setAccountStatus: (accountStatus) => set({ accountStatus }),
}));

subscribeRuntimeField("authState", () => {
  useAccountSummaryStore.setState({ accountSummary: buildAccountSummary(getRuntimeAuthState()) });
});
