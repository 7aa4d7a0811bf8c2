import { useEffect, useReducer, useRef, useState } from "react";
import type { AccountUsageStats } from "../../../src/shared/cloud/account.ts";
import { getUserFacingError } from "../../../src/shared/errors/user-facing-error.ts";
import {
  subscribeHistoryRequestsUpdated,
  subscribeMeetingHistoryUpdated,
} from "../../../src/shared/history/history-notices.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { usePageVisible } from "../state/use-page-visible.ts";
import { useToday } from "../state/use-today.ts";

export interface AccountStatsLoadState {
  status: "idle" | "loading" | "loaded" | "error";
  stats: AccountUsageStats | null;
  message: string;
  /** After a failure: what the user can copy for support. */
  diagnosticText?: string;
}

async function loadAccountStats(): Promise<AccountStatsLoadState> {
  try {
    const answer = await bridge().accountStatsGet();
    if (!answer.success) throw new Error(answer.error || "Stats request failed");
    return { status: "loaded", stats: answer.stats, message: "" };
  } catch (error) {
    const { message, diagnosticText } = getUserFacingError(error, { operation: "activity stats" });
    return { status: "error", stats: null, message, diagnosticText };
  }
}

/**
 * The usage statistics, counted anew after each saved request and on each day. Counting reads the
 * whole history, so it waits until somebody can see the result.
 */
export function useAccountStatsLoader(enabled: boolean) {
  const [loadState, setLoadState] = useState<AccountStatsLoadState>({
    status: "idle",
    stats: null,
    message: "",
  });
  const [requestVersion, bumpVersion] = useReducer((version: number) => version + 1, 0);
  const version = `${requestVersion} ${useToday()}`;
  const loadedVersion = useRef("");
  const isVisible = usePageVisible();
  const isWanted = enabled && isVisible;

  useEffect(() => {
    const stops = [
      subscribeHistoryRequestsUpdated(bumpVersion),
      subscribeMeetingHistoryUpdated(bumpVersion),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);

  useEffect(() => {
    if (!isWanted || loadedVersion.current === version) return;
    let isCurrent = true;
    // The figures before stay on screen meanwhile.
    setLoadState(({ stats }) => ({ status: "loading", stats, message: "" }));
    loadAccountStats().then((loaded) => {
      if (!isCurrent) return;
      if (loaded.status === "loaded") loadedVersion.current = version;
      setLoadState(loaded);
    });
    return () => {
      isCurrent = false;
    };
  }, [isWanted, version]);

  return { loadState, retry: bumpVersion };
}
