/*
 * Draws a button that starts a retry and follows the shared id of the one in flight. While 7 is
 * being retried, the buttons of 7 and 8 are both out of use, but only that of 7 says
 * "Retrying...".
 */
import { AudioLines } from "lucide-react";
import { useLayoutEffect, useRef } from "react";
import { Button } from "../../ui/button.tsx";
import { useHistoryUiStore } from "../state/history-ui-store.ts";

interface RetryButtonProps {
  id: number;
  label: string;
  variant: "secondary" | "outline";
  onRetry: () => void;
}

/** Goes when its request has failed no longer, and then hands the keys to the list that holds it. */
export function RetryButton({ id, label, variant, onRetry }: RetryButtonProps) {
  const retriedId = useHistoryUiStore((store) => store.retryInFlightRequestId);
  const ref = useRef<HTMLButtonElement>(null);

  // A layout effect's cleanup runs while the button is still in the document. In a passive effect
  // it would come too late: the focus would be lost already and `closest` would find no section.
  useLayoutEffect(() => {
    const button = ref.current;
    return () => {
      if (button !== document.activeElement) return;
      button?.closest<HTMLElement>("section[tabindex]")?.focus({ preventScroll: true });
    };
  }, []);

  return (
    <Button ref={ref} variant={variant} size="sm" outOfUse={retriedId !== null} onClick={onRetry}>
      <AudioLines className="size-4" />
      {retriedId === id ? "Retrying..." : label}
    </Button>
  );
}
