import { create } from "zustand";

interface AccountStatus {
  /** Nothing shows without one. */
  message: string;
  isError: boolean;
}

export const SIGNING_IN = "Signing in...";

/** How the last sign-in or sign-out goes. */
export const useAccountStatusStore = create<AccountStatus>(() => ({ message: "", isError: false }));
